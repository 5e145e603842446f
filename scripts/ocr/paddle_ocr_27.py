"""Reads images with PaddleOCR 2.7, which knows lines only."""

import os
import sys

sys.dont_write_bytecode = True

import paddle_setup as setup
from paddle_reading import recognize_image, run_script, script_arguments, to_line

PREFIX = "[PaddleOCR-2.7]"
MIN_GPU_CONFIDENCE = 0.01


def is_complete(model_dir):
    return all(setup.has_weights(os.path.join(model_dir, stage)) for stage in ("det", "rec"))


def may_use_gpu():
    is_asked = os.environ.get("MVK_OCR_ENABLE_GPU", "").strip().lower() in ("1", "true", "yes", "y")
    return is_asked and setup.has_cuda()


def build_engine(lang, use_gpu, model_dir):
    setup.require_local_models(model_dir, "2.7", is_complete)
    for name, value in setup.NO_SOURCE_CHECK.items():
        os.environ.setdefault(name, value)
    setup.switch_off_engine_flags()
    from paddleocr import PaddleOCR

    options = {
        "lang": lang,
        "use_angle_cls": True,
        "show_log": False,
        "use_gpu": use_gpu,
        "cpu_threads": max(2, min(8, (os.cpu_count() or 4) // 2)),
    }
    for stage in ("det", "rec", "cls") if model_dir else ():
        folder = os.path.join(model_dir, stage)
        if os.path.isdir(folder):
            options[f"{stage}_model_dir"] = setup.engine_safe_path(folder, PREFIX)
    try:
        return PaddleOCR(**options, enable_mkldnn=True)
    except Exception as error:
        setup.log(f"{PREFIX} building with oneDNN failed: {error}")
        return PaddleOCR(**options, enable_mkldnn=False)


def recognize(engine, path):
    def read_lines(image):
        items = engine.ocr(image, cls=True) or []
        # The lines of one image come as the only page, which is None when blank.
        if len(items) == 1 and not read_item(items[0]):
            items = items[0] or []
        return [line for line in map(read_item, items) if line]

    return recognize_image(path, read_lines, PREFIX, reports_empty_tiles=True)


def read_item(item):
    try:
        box, (text, *confidence) = item
        return to_line(text, confidence[0] if confidence else 0, box) if isinstance(text, str) else None
    except (TypeError, ValueError):
        return None


def build_reader(lang, model_dir):
    """Answers a function from a path to its result. Some drivers read nothing without failing, hence the second try."""
    use_gpu = may_use_gpu()
    engine = build_engine(lang, use_gpu, model_dir)
    cpu_engine = None

    def read(path):
        nonlocal cpu_engine
        result = recognize(engine, path)
        if not use_gpu or not result["success"]:
            return result
        if result["meta"]["total_chars"] > 0 and result["meta"]["avg_confidence"] > MIN_GPU_CONFIDENCE:
            return result
        setup.log(f"{PREFIX} GPU result empty/low, fallback to CPU")
        cpu_engine = cpu_engine or build_engine(lang, False, model_dir)
        return recognize(cpu_engine, path)

    return read


if __name__ == "__main__":
    arguments = script_arguments().parse_args()
    sys.exit(run_script(arguments, lambda: build_reader(arguments.lang, arguments.model_dir)))
