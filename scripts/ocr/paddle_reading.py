"""What the two PaddleOCR scripts share: from an image to its result, and the command line."""

import argparse
import json
import os
import sys

from paddle_setup import log

SLICE_THRESHOLD = 4000
TILE_HEIGHT = 3000
TILE_OVERLAP = 80
COMPARED_LINES = 8
SLICING_PERCENT = 54
PROGRESS_PREFIX = "__MORVEK_OCR_PROGRESS__"


def take_standard_output():
    """Answers the stream for results. What the libraries print goes to the log from now on."""
    for stream in (sys.stdin, sys.stdout, sys.stderr):
        if stream:
            stream.reconfigure(encoding="utf-8")
    results, sys.stdout = sys.stdout, sys.stderr
    return results


def to_points(polygon):
    try:
        points = [[round(float(x), 2), round(float(y), 2)] for x, y in polygon]
    except (TypeError, ValueError):
        points = []
    return points if len(points) == 4 else [[0, 0] for _ in range(4)]


def to_line(text, confidence, polygon):
    return {"text": str(text), "confidence": round(float(confidence or 0), 4), "bbox": to_points(polygon)}


def failed_result(path, error):
    return {"success": False, "image_path": path, "error": str(error), "error_type": type(error).__name__}


def recognize_image(path, read_lines, prefix, reports_empty_tiles=False):
    """`read_lines` takes the pixels, or the path where they can't be decoded. A tile that fails fails the image:
    left out, it would pass for blank paper."""
    try:
        image = decode(path)
        if image is not None and len(image) > SLICE_THRESHOLD:
            tiled = read_tiles(image, read_lines, reports_empty_tiles)
            found, lines = [line for _, line in tiled], deduplicate(tiled)
            if len(lines) < len(found):
                log(f"{prefix} 去重: {len(found)} -> {len(lines)} 行")
        else:
            found = lines = read_lines(path if image is None else image)
    except Exception as error:
        return failed_result(path, error)
    meta = {
        "total_chars": sum(len(line["text"]) for line in found),
        "total_lines": len(lines),
        "avg_confidence": round(sum(line["confidence"] for line in found) / max(1, len(found)), 4),
    }
    return {"success": True, "image_path": path, "texts": lines, "meta": meta}


def decode(path):
    """By way of the bytes, since OpenCV opens no Chinese path on Windows."""
    try:
        import cv2
        import numpy

        return cv2.imdecode(numpy.fromfile(path, dtype=numpy.uint8), cv2.IMREAD_COLOR)
    except Exception:
        return None


def read_tiles(image, read_lines, reports_empty_tiles):
    """Every line with the number of its tile."""
    tops = range(0, len(image) - TILE_OVERLAP, TILE_HEIGHT - TILE_OVERLAP)
    tiled = []
    for index, top in enumerate(tops):
        report_tile(index + 1, index, len(tops))
        lines = read_lines(image[top : top + TILE_HEIGHT])
        for line in lines:
            for part in [line, *line.get("charBoxes", [])]:
                part["bbox"] = [[x, round(y + top, 2)] for x, y in part["bbox"]]
        if lines or reports_empty_tiles:
            report_tile(index + 1, index + 1, len(tops), texts=lines)
        tiled += [(index, line) for line in lines]
    return tiled


def report_tile(number, done, count, **found):
    progress = {
        "stage": "slice",
        "currentPage": number,
        "totalPages": count,
        "percent": max(1, round(done / count * SLICING_PERCENT)),
        "message": f"long-image-slice {number}/{count}",
        **found,
    }
    log(PROGRESS_PREFIX + json.dumps(progress, ensure_ascii=False))


def deduplicate(tiled):
    """Drops only what two tiles saw at one place: a name that stands twice in a row needs both its boxes."""
    kept = []
    for tile, line in sorted(tiled, key=lambda item: mean_y(item[1])):
        if not any(other_tile != tile and is_same(other, line) for other_tile, other in kept[-COMPARED_LINES:]):
            kept.append((tile, line))
    return [line for _, line in kept]


def mean_y(line):
    return sum(y for _, y in line["bbox"]) / len(line["bbox"])


def is_same(first, second):
    if first["text"].strip() != second["text"].strip() or abs(mean_y(first) - mean_y(second)) > TILE_OVERLAP:
        return False
    axes = zip(zip(*first["bbox"]), zip(*second["bbox"]))
    return all(min(a) < max(b) and min(b) < max(a) for a, b in axes)


def engine_arguments():
    parser = argparse.ArgumentParser()
    parser.add_argument("--lang", choices=["ch", "en"], default="ch")
    parser.add_argument("--model-dir")
    return parser


def script_arguments():
    parser = engine_arguments()
    parser.add_argument("image_path", nargs="?")
    parser.add_argument("--images", type=json.loads)
    parser.add_argument("--output")
    return parser


def run_script(arguments, build_reader):
    """`build_reader` loads the engine and answers a function from a path to its result. Answers the exit code."""
    results = take_standard_output()
    is_batch = arguments.images is not None
    if is_batch:
        read = build_reader()
        answer = [read(path) for path in arguments.images]
        text = json.dumps(answer, ensure_ascii=False, separators=(",", ":"))
    else:
        answer = read_single(arguments.image_path, build_reader)
        text = json.dumps(answer, ensure_ascii=False, indent=2)
    if arguments.output:
        with open(arguments.output, "w", encoding="utf-8") as file:
            file.write(text)
    print(text, file=results, flush=True)
    return 0 if is_batch or answer["success"] else 1


def read_single(path, build_reader):
    if not path:
        return {"success": False, "error": "image_path 或 --images 必须提供一个", "error_type": "ValueError"}
    try:
        if not os.path.exists(path):
            raise FileNotFoundError(f"图片文件不存在: {path}")
        return build_reader()(path)
    except Exception as error:
        # The runner tells a missing package or memory by the log.
        log(f"[PaddleOCR] {type(error).__name__}: {error}")
        return failed_result(path, error)
