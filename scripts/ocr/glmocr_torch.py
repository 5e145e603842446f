"""Reads images with GLM-OCR. The component carries this one file, and runs it with its own Python.

The model gives text without places. So the layout model finds the regions on the processor, each region is cut into
lines at its blank rows, and the graphics card reads one line at a time.
"""

import argparse
import json
import os
import sys

SENTINEL = "<<<GLMOCR_RESULT>>>"
LAYOUT_THRESHOLD = 0.3
DARKEST_PAPER = 160
MIN_LINE_HEIGHT = 6
ROW_GAP = 2
MARGIN = 4
MAX_TOKENS = 1024


def fail(status, message):
    print(f"[glmocr_torch] FAIL: {message}", file=sys.stderr)
    sys.exit(status)


def read_arguments():
    parser = argparse.ArgumentParser()
    parser.add_argument("--images", required=True)
    parser.add_argument("--component-dir", default=os.path.dirname(os.path.abspath(__file__)))
    arguments = parser.parse_args()
    try:
        arguments.images = json.loads(arguments.images)
    except ValueError:
        arguments.images = None
    if not isinstance(arguments.images, list) or not arguments.images:
        fail(2, "--images 必须为非空 JSON 数组")
    return arguments


class Models:
    def __init__(self, component_dir):
        import torch
        import transformers

        if not torch.cuda.is_available():
            fail(3, "torch.cuda.is_available()=False")
        torch.set_grad_enabled(False)
        layout = os.path.join(component_dir, "models", "PP-DocLayoutV3")
        reader = os.path.join(component_dir, "models", "GLM-OCR")
        self.layout_processor = transformers.AutoImageProcessor.from_pretrained(layout)
        self.layout = transformers.AutoModelForObjectDetection.from_pretrained(layout)
        self.processor = transformers.AutoProcessor.from_pretrained(reader)
        self.reader = transformers.AutoModelForImageTextToText.from_pretrained(reader, dtype="auto").to("cuda")

    def find_regions(self, image):
        outputs = self.layout(**self.layout_processor(images=[image], return_tensors="pt"))
        (found,) = self.layout_processor.post_process_object_detection(
            outputs, threshold=LAYOUT_THRESHOLD, target_sizes=[(image.height, image.width)]
        )
        return [widen([round(float(edge)) for edge in box], image) for box in found["boxes"]]

    def read(self, image):
        content = [{"type": "image", "image": image}, {"type": "text", "text": "Text Recognition:"}]
        inputs = self.processor.apply_chat_template(
            [{"role": "user", "content": content}],
            tokenize=True,
            add_generation_prompt=True,
            return_dict=True,
            return_tensors="pt",
        ).to("cuda")
        inputs.pop("token_type_ids", None)
        (tokens,) = self.reader.generate(**inputs, max_new_tokens=MAX_TOKENS, do_sample=False)
        text = self.processor.decode(tokens[len(inputs["input_ids"][0]) :], skip_special_tokens=True)
        # Lines that could not be cut apart stay one entry, which the application sees and reads again itself.
        return " ".join(text.split())


def widen(box, image):
    left, top, right, bottom = box
    return (
        max(0, left - MARGIN),
        max(0, top - MARGIN),
        min(image.width, right + MARGIN),
        min(image.height, bottom + MARGIN),
    )


def inked_bands(rows):
    bands = []
    for row, has_ink in enumerate(rows):
        if not has_ink:
            continue
        if bands and row - bands[-1][1] < ROW_GAP:
            bands[-1][1] = row + 1
        else:
            bands.append([row, row + 1])
    return [band for band in bands if band[1] - band[0] >= MIN_LINE_HEIGHT]


def find_lines(image, regions):
    ink = image.convert("L").point(lambda grey: 255 if grey < DARKEST_PAPER else 0)
    # The whole page comes last, for what the layout model overlooked.
    for region in [*regions, (0, 0, image.width, image.height)]:
        x, y, right, bottom = region
        if right <= x or bottom <= y:
            continue
        part = ink.crop(region)
        for top, end in inked_bands(part.getprojection()[1]):
            start, _, stop, _ = part.crop((0, top, part.width, end)).getbbox()
            yield (x + start, y + top, x + stop, y + end)
        ink.paste(0, region)


def recognize(models, path):
    from PIL import Image, ImageOps

    with Image.open(path) as stored:
        upright = ImageOps.exif_transpose(stored).convert("RGBA")
    image = Image.alpha_composite(Image.new("RGBA", upright.size, "white"), upright).convert("RGB")
    texts = []
    for line in find_lines(image, models.find_regions(image)):
        text = models.read(image.crop(widen(line, image)))
        left, top, right, bottom = line
        if text:
            bbox = [[left, top], [right, top], [right, bottom], [left, bottom]]
            texts.append({"text": text, "confidence": 1.0, "bbox": bbox})
    meta = {
        "total_chars": sum(len(line["text"]) for line in texts),
        "total_lines": len(texts),
        "avg_confidence": 1.0 if texts else 0.0,
    }
    return {"success": True, "image_path": path, "texts": texts, "meta": meta}


def main():
    sys.stdout.reconfigure(encoding="utf-8")
    sys.stderr.reconfigure(encoding="utf-8")
    os.environ.update(HF_HUB_OFFLINE="1", HF_HUB_DISABLE_TELEMETRY="1", TRANSFORMERS_OFFLINE="1")
    arguments = read_arguments()
    models = Models(arguments.component_dir)
    try:
        results = [recognize(models, path) for path in arguments.images]
    except Exception as error:
        fail(3, f"页面执行异常 {type(error).__name__}: {error}")
    print(SENTINEL)
    print(json.dumps(results, ensure_ascii=False))


if __name__ == "__main__":
    main()
