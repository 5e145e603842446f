"""Reads a picture, or one region of it, with PaddleOCR and prints a box for each character as JSON."""

import argparse
import json
import os
import sys

sys.dont_write_bytecode = True

from paddle_reading import take_standard_output
from paddle_setup import NO_SOURCE_CHECK

# Before the package is loaded: it would look for its model hosts.
os.environ.update(NO_SOURCE_CHECK)


def character_boxes(text, confidence, polygon, offset):
    """Divides a line evenly along its top and bottom edges."""
    top_left, top_right, bottom_right, bottom_left = polygon

    def along(start, end, index):
        share = index / len(text)
        return [round(float(start[a]) + (float(end[a]) - float(start[a])) * share + offset[a], 2) for a in (0, 1)]

    return [
        {
            "char": char,
            "confidence": round(float(confidence), 4),
            "bbox": [
                along(top_left, top_right, index),
                along(top_left, top_right, index + 1),
                along(bottom_left, bottom_right, index + 1),
                along(bottom_left, bottom_right, index),
            ],
        }
        for index, char in enumerate(text)
    ]


def recognize(path, region, lang):
    import cv2
    import numpy
    from paddleocr import PaddleOCR

    # As bytes: OpenCV can't open a path with Chinese characters on Windows.
    image = cv2.imdecode(numpy.fromfile(path, dtype=numpy.uint8), cv2.IMREAD_COLOR)
    if image is None:
        return {"success": False, "error": "Cannot read image: " + path}
    offset = (0, 0)
    if region:
        xs, ys = ([max(0, int(point[axis])) for point in region] for axis in (0, 1))
        offset = (min(xs), min(ys))
        image = image[min(ys):max(ys), min(xs):max(xs)]
    # Of a picture that it turned or straightened first it would give the places in that one.
    as_it_is = {"use_doc_orientation_classify": False, "use_doc_unwarping": False}
    engine = PaddleOCR(use_angle_cls=True, lang=lang, ocr_version="PP-OCRv4", **as_it_is)
    chars = []
    for page in engine.predict(image):
        scores, polygons = page.get("rec_scores", []), page.get("rec_polys", [])
        for index, text in enumerate(page.get("rec_texts", [])):
            confidence = scores[index] if index < len(scores) else 0
            polygon = polygons[index] if index < len(polygons) else [[0, 0]] * 4
            chars += character_boxes(text, confidence, polygon, offset)
    return {"success": True, "chars": chars, "totalChars": len(chars)}


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("image")
    parser.add_argument("--region")
    parser.add_argument("--lang", choices=["ch", "en"], default="ch")
    arguments = parser.parse_args()
    results = take_standard_output()
    try:
        region = json.loads(arguments.region) if arguments.region else None
    except ValueError:
        print(json.dumps({"success": False, "error": "Invalid region bbox JSON"}), file=results)
        return 1
    try:
        result = recognize(arguments.image, region, arguments.lang)
    except Exception as error:
        result = {"success": False, "error": str(error)}
    print(json.dumps(result, ensure_ascii=False, indent=2), file=results)
    return 0


if __name__ == "__main__":
    sys.exit(main())
