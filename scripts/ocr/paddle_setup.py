"""What holds before either generation of PaddleOCR is loaded: no downloads, and paths that its native code can open."""

import hashlib
import os
import sys
import tempfile

MIN_WEIGHT_BYTES = 1024 * 1024
NO_SOURCE_CHECK = {"DISABLE_MODEL_SOURCE_CHECK": "True", "PADDLE_PDX_DISABLE_MODEL_SOURCE_CHECK": "True"}
ENGINE_FLAGS = ("FLAGS_enable_pir_api", "FLAGS_use_mkldnn")


def log(message):
    print(message, file=sys.stderr, flush=True)


def is_strict():
    return os.environ.get("MORVEK_OCR_OFFLINE_STRICT", "1").strip().lower() not in ("0", "false", "no")


def has_weights(folder):
    path = os.path.join(folder, "inference.pdiparams")
    return os.path.isfile(path) and os.path.getsize(path) >= MIN_WEIGHT_BYTES


def require_local_models(model_dir, generation, is_complete):
    """The package fetches whatever model it doesn't find."""
    if not is_strict():
        return
    if not model_dir:
        raise RuntimeError(
            "Offline OCR strict mode: --model-dir is required; refusing PaddleOCR online model download."
        )
    if not is_complete(model_dir):
        raise RuntimeError(
            f"Offline OCR strict mode: incomplete PaddleOCR {generation} models under {model_dir}; "
            "refusing online download."
        )


def best_effort(what, step):
    try:
        step()
    except Exception as error:
        log(f"[PaddleOCR] {what} failed: {error}")


def switch_off_engine_flags():
    def set_flags():
        import paddle

        paddle.set_flags({name: False for name in ENGINE_FLAGS})

    for name in ENGINE_FLAGS:
        os.environ.setdefault(name, "0")
    best_effort("setting the engine flags", set_flags)


def switch_onednn_off():
    """For PaddleOCR 3, which has no option for it; the older one tries oneDNN first, as it is faster."""

    def patch_predictors():
        from paddle import inference

        create = inference.create_predictor

        def create_without_onednn(config):
            # Not every version has this name for it.
            best_effort("switching oneDNN off", lambda: config.disable_mkldnn())
            return create(config)

        inference.create_predictor = create_without_onednn

    best_effort("switching oneDNN off", patch_predictors)


def has_cuda():
    try:
        import paddle

        return paddle.device.is_compiled_with_cuda() and paddle.device.cuda.device_count() > 0
    except Exception:
        return False


def engine_safe_path(folder, prefix="[PaddleOCR]"):
    """On Windows the engine opens only paths in ASCII, and most users' home folders have Chinese names."""
    folder = os.path.abspath(folder)
    if os.name != "nt" or folder.isascii():
        return folder
    try:
        short = short_path(folder)
        return short if short.isascii() else junction_to(folder)
    except OSError as error:
        log(f"{prefix} no ASCII path for the model folder: {error}")
        return folder


def short_path(folder):
    import ctypes

    buffer = ctypes.create_unicode_buffer(32768)
    return buffer.value if ctypes.windll.kernel32.GetShortPathNameW(folder, buffer, len(buffer)) else folder


def junction_to(folder):
    """Named for its target and left in place, since several processes may use it at a time."""
    import _winapi

    name = "morvek-ocr-" + hashlib.sha256(folder.encode("utf-8")).hexdigest()[:16]
    for parent in (short_path(tempfile.gettempdir()), os.environ.get("ProgramData")):
        if not parent or not parent.isascii():
            continue
        link = os.path.join(parent, name)
        if not os.path.lexists(link):
            _winapi.CreateJunction(folder, link)
        if os.path.samefile(link, folder):
            return link
    raise OSError("no place for a junction")
