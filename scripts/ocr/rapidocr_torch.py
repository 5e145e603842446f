"""Reads images with RapidOCR on torch. The component carries this one file, and runs it with its own Python."""

import argparse
import json
import logging
import os
import sys

SENTINEL = "<<<RAPIDOCR_RESULT>>>"


def fail(status, message):
    print(f"[rapidocr_torch] FAIL: {message}", file=sys.stderr)
    sys.exit(status)


def read_arguments():
    parser = argparse.ArgumentParser()
    parser.add_argument("--images", required=True)
    parser.add_argument("--component-dir")
    parser.add_argument("--device", choices=["auto", "cuda", "cpu"], default="auto")
    arguments = parser.parse_args()
    try:
        arguments.images = json.loads(arguments.images)
    except ValueError:
        arguments.images = None
    if not isinstance(arguments.images, list) or not arguments.images:
        fail(2, "--images 必须为非空 JSON 数组")
    return arguments


def choose_device(asked):
    import torch

    if asked != "cpu" and torch.cuda.is_available():
        return "cuda"
    if asked == "cuda":
        fail(3, "--device cuda 但 torch.cuda.is_available()=False")
    return "cpu"


def build_engine(device, component_dir):
    from rapidocr import EngineType, RapidOCR

    logging.getLogger("RapidOCR").setLevel(logging.ERROR)
    params = {f"{stage}.engine_type": EngineType.TORCH for stage in ("Det", "Cls", "Rec")}
    params["Global.log_level"] = "error"
    params["EngineConfig.torch.use_cuda"] = device == "cuda"
    if device == "cuda":
        params["EngineConfig.torch.cuda_ep_cfg.device_id"] = 0
    if component_dir and os.path.isdir(os.path.join(component_dir, "models")):
        params["Global.model_root_dir"] = os.path.join(component_dir, "models")
    return RapidOCR(params=params)


def recognize(engine, path, device):
    found = engine(path)
    lines = [] if found.boxes is None else zip(found.boxes, found.txts, found.scores)
    texts = [
        {"text": text, "confidence": float(score), "bbox": [[float(x), float(y)] for x, y in box]}
        for box, text, score in lines
        if box is not None
    ]
    meta = {
        "total_chars": sum(len(line["text"]) for line in texts),
        "total_lines": len(texts),
        "avg_confidence": sum(line["confidence"] for line in texts) / max(1, len(texts)),
        "rapidocrDevice": device,
    }
    return {"success": True, "image_path": path, "texts": texts, "meta": meta}


def main():
    sys.stdout.reconfigure(encoding="utf-8")
    sys.stderr.reconfigure(encoding="utf-8")
    arguments = read_arguments()
    device = choose_device(arguments.device)
    engine = build_engine(device, arguments.component_dir)
    try:
        results = [recognize(engine, path, device) for path in arguments.images]
    except Exception as error:
        fail(3, f"页面执行异常 {type(error).__name__}: {error}")
    print(SENTINEL)
    print(json.dumps(results, ensure_ascii=False))


if __name__ == "__main__":
    main()
