"""Keeps a PaddleOCR engine loaded and answers requests, one line of JSON each, until its input ends."""

import json
import os
import sys
import tempfile

sys.dont_write_bytecode = True

import paddle_ocr
import paddle_ocr_27
from paddle_reading import engine_arguments, take_standard_output
from paddle_setup import log

BLACK_IMAGE = b"P6 32 32 255\n" + bytes(32 * 32 * 3)


def load(lang, model_dir):
    """Answers a function from a path and the wish for character boxes to a result, and whether it can grant that."""
    paddle_ocr.prepare(model_dir, "[Daemon]")
    try:
        engine = paddle_ocr.build_engine(lang, model_dir)
        return lambda path, char_boxes: paddle_ocr.recognize(engine, path, char_boxes), True
    except Exception as error:
        log(f"[Daemon] ocr3 加载失败 ({error})，尝试 ocr27...")
    read = paddle_ocr_27.build_reader(lang, model_dir)
    return lambda path, _char_boxes: read(path), False


def warm_up(read):
    """The first recognition costs seconds more than the others."""
    try:
        with tempfile.TemporaryDirectory() as folder:
            path = os.path.join(folder, "black.ppm")
            with open(path, "wb") as file:
                file.write(BLACK_IMAGE)
            problem = read(path, False).get("error")
    except Exception as error:
        problem = error
    if problem:
        log(f"[Daemon] warm-up failed: {problem}")


def answer_to(line, read):
    try:
        request = json.loads(line)
    except ValueError as error:
        return {"status": "error", "error": f"JSON 解析失败: {error}"}
    try:
        command = request.get("cmd")
        if command == "ocr":
            char_boxes = request.get("char_boxes") is True
            return {"status": "ok", "results": [read(path, char_boxes) for path in request.get("images", [])]}
        if command in ("ping", "exit"):
            return {"status": "pong" if command == "ping" else "bye"}
        return {"status": "error", "error": f"未知命令: {command}"}
    except Exception as error:
        return {"status": "error", "error": str(error)}


def main():
    arguments = engine_arguments().parse_args()
    answers = take_standard_output()

    def send(answer):
        print(json.dumps(answer, ensure_ascii=False), file=answers, flush=True)

    try:
        read, supports_char_boxes = load(arguments.lang, arguments.model_dir)
    except Exception as error:
        send({"status": "error", "error": f"模型加载失败: {error}"})
        return 1
    warm_up(read)
    send({"status": "ready", "supports_char_boxes": supports_char_boxes})
    for line in filter(str.strip, sys.stdin):
        answer = answer_to(line, read)
        send(answer)
        if answer["status"] == "bye":
            break
    return 0


if __name__ == "__main__":
    sys.exit(main())
