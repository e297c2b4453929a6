"""The stand-in's post to the support team: takes what the shell hands over, and keeps it in the Quor home.

A diagnostic waits, paused, until the shell says that the user has agreed. Then it is "sent": it stays here as what the
team got. What came twice is kept once.
"""

import base64
import hashlib
import json
import os
import secrets
import shutil
import threading
import time
from pathlib import Path
from urllib.parse import unquote, urlsplit

from quor_cli import ed25519

DIAGNOSTICS = "/api/support/diagnostics/internal/"
ATTACHMENTS = "/api/support/attachments/internal/"
PROOF_DOMAIN = b"quor-diagnostic-control-plane-v2\n"
PROOF_LIFE_MS = 60_000
LOG_NAMES = ["errors.log", "desktop.log", "gateway_crash.log"]
FIRST_MESSAGE_ID = 1001

home = Path(os.environ.get("QUOR_HOME") or ".")
folder = home / "support" / "stand-in"
lock = threading.RLock()
seen_nonces = {}


def decode(text):
    return base64.urlsafe_b64decode(text + "=" * (-len(text) % 4))


# The key's own 32 bytes are the last of its envelope.
verify_key = decode(os.environ.get("QUOR_DESKTOP_DIAGNOSTIC_VERIFY_KEY", ""))[-32:]


def is_from_shell(method, target, body, proof):
    """Each proof counts once, and only for a moment."""
    try:
        version, issued, nonce, signature = proof.split(".")
        age = time.time() * 1000 - int(issued)
        signature = decode(signature)
    except ValueError:
        return False
    head = f"{method}\n{target}\n{issued}\n{nonce}\n".encode()
    if version != "v2" or abs(age) > PROOF_LIFE_MS:
        return False
    if not ed25519.verify(verify_key, PROOF_DOMAIN + head + body, signature):
        return False
    with lock:
        for old in [old for old, end in seen_nonces.items() if end < time.time()]:
            del seen_nonces[old]
        if nonce in seen_nonces:
            return False
        seen_nonces[nonce] = time.time() + 2 * PROOF_LIFE_MS / 1000
    return True


def load():
    try:
        return json.loads((folder / "post.json").read_text())
    except FileNotFoundError:
        return {"diagnostics": {}, "messages": {}}


def save(post):
    folder.mkdir(parents=True, exist_ok=True)
    temporary = folder / "post.json.tmp"
    temporary.write_text(json.dumps(post, indent=1))
    temporary.replace(folder / "post.json")


def keep(source, name):
    """Takes a copy of its own: the shell deletes what it has handed over."""
    folder.mkdir(parents=True, exist_ok=True)
    shutil.copyfile(source, folder / name)
    return {"file": name, "bytes": (folder / name).stat().st_size}


def sweep():
    """Deletes copies that no entry names: of what was called off or replaced, of calls that failed or were cut short."""
    named = {file["file"] for rows in load().values() for row in rows.values() for file in row["files"]}
    for path in folder.glob("*"):
        if path.name not in named | {"post.json"}:
            path.unlink()


def item_of(id, row):
    sent = row["state"] == "SENT"
    return {
        "diagnosticId": id,
        "state": row["state"],
        "eventId": id if sent else None,
        "serverMessageId": row["serverMessageId"] if sent else None,
        "requiresOriginalAccount": False,
    }


def preview():
    logs = [home / "logs" / name for name in LOG_NAMES]
    return {"logs": [{"name": log.name, "text": log.read_text(errors="replace")} for log in logs if log.is_file()]}


def enqueue_diagnostic(post, report):
    id = report["id"]
    binding = hashlib.sha256(str(home).encode()).hexdigest()
    if report["expectedAccountBinding"] not in (None, binding):
        return 409, {"detail": "Queued for another account"}
    row = post["diagnostics"].get(id)
    if not row or row["state"] != "SENT":
        logs = [home / "logs" / name for name in report["logNames"]] if report["includeLogs"] else []
        files = [keep(log, f"{id}-{log.name}") for log in logs if log.is_file()]
        if report["dumpPath"]:
            files.append(keep(report["dumpPath"], f"{id}.dmp"))
        row = {"state": "PAUSED", "report": report, "files": files}
        post["diagnostics"][id] = row
        save(post)
    return 200, {**item_of(id, row), "accountBinding": binding}


def move_diagnostic(post, id, move):
    row = post["diagnostics"].get(id)
    if not row:
        return 404, {"detail": "No such diagnostic"}
    if row["state"] == "PAUSED" and move == "retry":
        sent = sum(other["state"] == "SENT" for other in post["diagnostics"].values())
        row.update(state="SENT", serverMessageId=str(FIRST_MESSAGE_ID + sent))
    elif row["state"] == "PAUSED":
        row.update(state="CANCELLED", report=None, files=[])
    save(post)
    return 200, item_of(id, row)


def enqueue_message(post, message):
    id = message["clientMessageId"]
    files = []
    for attachment in message["attachments"]:
        name = attachment["originalName"]
        file = keep(attachment["localPath"], secrets.token_hex(16))
        if hashlib.sha256((folder / file["file"]).read_bytes()).hexdigest() != attachment["sha256"]:
            return 422, {"detail": f"{name} is not what was picked"}
        files.append({**file, "name": name})
    # It comes again when the answer was lost, and the user may have changed it since.
    post["messages"][id] = {"text": message["text"], "files": files}
    save(post)
    return 200, {"clientMessageId": id, "state": "QUEUED"}


def discard_message(post, id):
    if not post["messages"].pop(id, None):
        return 404, {"detail": "No such message"}
    save(post)
    return 200, {"clientMessageId": id, "state": "CANCELLED"}


def answer(method, target, body, proof):
    """The status and the JSON value for a call of the shell; all others are turned away."""
    if not is_from_shell(method, target, body, proof):
        return 403, {"detail": "Only the shell may ask for this"}
    with lock:
        try:
            return serve(method, urlsplit(target).path, body)
        except OSError as error:
            # A file that is gone, or a full disk.
            return 500, {"detail": str(error)}
        finally:
            sweep()


def serve(method, path, body):
    rest = [unquote(part) for part in path.removeprefix(DIAGNOSTICS).removeprefix(ATTACHMENTS).split("/")]
    post = load()
    match [method, path.startswith(DIAGNOSTICS), *rest]:
        case ["GET", True, "preview"]:
            return 200, preview()
        case ["POST", True, "enqueue"]:
            return enqueue_diagnostic(post, json.loads(body))
        case ["POST", True, "status"]:
            ids = json.loads(body)["diagnosticIds"]
            rows = post["diagnostics"]
            return 200, {"items": [item_of(id, rows.get(id) or {"state": "MISSING"}) for id in ids]}
        case ["POST", True, id, ("retry" | "discard") as move]:
            return move_diagnostic(post, id, move)
        case ["POST", False, "enqueue"]:
            return enqueue_message(post, json.loads(body))
        case ["DELETE", False, "messages", id]:
            return discard_message(post, id)
    return 404, {"detail": "No such service"}
