"""Reads images with PaddleOCR 3.x, with character boxes when asked."""

import inspect
import os
import sys

sys.dont_write_bytecode = True

import paddle_setup as setup
from paddle_reading import recognize_image, run_script, script_arguments, to_line, to_points

PREFIX = "[PaddleOCR-3.x]"
MODEL_FILES = ("inference.json", "inference.yml", "inference.pdiparams")
# In order of preference.
DETECTION_MODELS = ("PP-OCRv5_mobile_det", "PP-OCRv4_mobile_det", "PP-OCRv5_server_det", "PP-OCRv4_server_det")
RECOGNITION_MODELS = ("PP-OCRv5_mobile_rec", "PP-OCRv5_server_rec", "PP-OCRv4_mobile_rec", "PP-OCRv4_server_rec")
NO_HUB = {"HF_HUB_OFFLINE": "1", "HF_HUB_DISABLE_TELEMETRY": "1", "TRANSFORMERS_OFFLINE": "1"}
MAX_THREADS = 6


def models_folder(model_dir):
    return os.path.join(model_dir, "paddlex_home", "official_models")


def find_model(model_dir, names):
    """Only a whole one: the package would fetch the rest of any other."""
    for name in names if model_dir else ():
        folder = os.path.join(models_folder(model_dir), name)
        if setup.has_weights(folder) and all(os.path.isfile(os.path.join(folder, file)) for file in MODEL_FILES):
            return name
    return None


def is_complete(model_dir):
    return find_model(model_dir, DETECTION_MODELS) and find_model(model_dir, RECOGNITION_MODELS)


def prepare(model_dir, prefix="[PaddleOCR]"):
    """Before the package is imported, which reads its settings once. Ends the process if it would download."""
    os.environ.update({**setup.NO_SOURCE_CHECK, **NO_HUB})
    if not model_dir and setup.is_strict():
        sys.exit(
            "[PaddleOCR] Offline OCR strict mode: --model-dir is required before import; "
            "refusing PaddleOCR online model download."
        )
    try:
        setup.require_local_models(model_dir, "3.x", is_complete)
    except RuntimeError as error:
        sys.exit(f"[PaddleOCR] {error}")
    home = model_dir and os.path.join(model_dir, "paddlex_home")
    if not home or not os.path.isdir(home):
        setup.log("[PaddleOCR] WARNING: the model folder holds no paddlex_home")
        return
    log_models(models_folder(model_dir))
    os.environ["PADDLE_PDX_CACHE_HOME"] = setup.engine_safe_path(home, prefix)


def log_models(folder):
    setup.log(f"[PaddleOCR] paddlex_home exists: True, official_models exists: {os.path.isdir(folder)}")
    for name in (DETECTION_MODELS[0], RECOGNITION_MODELS[0]):
        for file in MODEL_FILES:
            path = os.path.join(folder, name, file)
            state = f"{os.path.getsize(path)} bytes" if os.path.isfile(path) else "missing"
            setup.log(f"[PaddleOCR] {name}/{file}: {state}")


def thread_count():
    try:
        return min(MAX_THREADS, int(os.environ.get("MVK_OCR_CPU_THREADS", "")))
    except ValueError:
        return 0


def build_engine(lang, model_dir):
    """`prepare` has run."""
    setup.switch_off_engine_flags()
    setup.switch_onednn_off()
    from paddleocr import PaddleOCR

    options = {
        "lang": lang,
        "text_detection_model_name": find_model(model_dir, DETECTION_MODELS) or DETECTION_MODELS[0],
        "text_recognition_model_name": find_model(model_dir, RECOGNITION_MODELS) or RECOGNITION_MODELS[0],
        "use_doc_orientation_classify": False,
        "use_doc_unwarping": False,
        "use_textline_orientation": False,
        "text_det_limit_side_len": 1280,
        "text_det_limit_type": "max",
    }
    extras = {"device": "gpu"} if setup.has_cuda() else {}
    if thread_count() > 1:
        extras["cpu_threads"] = thread_count()
    return PaddleOCR(**accepted_options(PaddleOCR, options, extras))


def accepted_options(constructor, options, extras):
    """The minor versions differ in what they take, and refuse what they don't know."""
    everything = {**options, **extras}
    try:
        parameters = inspect.signature(constructor).parameters
    except (TypeError, ValueError):
        return everything
    takes_extras = any(parameter.kind is parameter.VAR_KEYWORD for parameter in parameters.values())
    return {
        name: value
        for name, value in everything.items()
        if name in parameters or (takes_extras and name in extras)
    }


def recognize(engine, path, char_boxes):
    def read_lines(image):
        return [line for page in predict(engine, image, char_boxes) for line in read_page(page, char_boxes)]

    return recognize_image(path, read_lines, PREFIX)


def predict(engine, image, char_boxes):
    if char_boxes:
        try:
            return list(engine.predict(image, return_word_box=True) or [])
        except KeyError as error:
            if "text_word_region" not in str(error):
                raise
            setup.log("[PaddleOCR] return_word_box empty-result bug, retrying without char boxes")
    return list(engine.predict(image) or [])


def read_page(page, char_boxes):
    fields = page if hasattr(page, "get") else page.res
    if "rec_texts" not in fields:
        fields = fields.get("res", fields)

    def column(name):
        values = fields.get(name)
        return [] if values is None else list(values)

    scores, polygons = dict(enumerate(column("rec_scores"))), dict(enumerate(column("rec_polys")))
    lines = [to_line(text, scores.get(at), polygons.get(at)) for at, text in enumerate(column("rec_texts"))]
    words, boxes = column("text_word"), column("text_word_boxes")
    if len(words) == len(boxes) == len(lines):
        for found in zip(lines, words, boxes):
            setup.best_effort("reading character boxes", lambda: add_char_boxes(*found))
    elif char_boxes:
        setup.log("[PaddleOCR] WARNING: no text_word for every line, so no character boxes")
    return lines


def add_char_boxes(line, characters, boxes):
    found = [
        {
            "char": str(characters[at]) if at < len(characters) else line["text"][at : at + 1],
            "bbox": to_points([(left, top), (right, top), (right, bottom), (left, bottom)]),
        }
        for at, (left, top, right, bottom) in enumerate(boxes)
    ]
    if found:
        line["charBoxes"] = found


def main():
    parser = script_arguments()
    parser.add_argument("--char-boxes", action="store_true")
    arguments = parser.parse_args()
    prepare(arguments.model_dir)

    def build_reader():
        engine = build_engine(arguments.lang, arguments.model_dir)
        return lambda path: recognize(engine, path, arguments.char_boxes)

    return run_script(arguments, build_reader)


if __name__ == "__main__":
    sys.exit(main())
