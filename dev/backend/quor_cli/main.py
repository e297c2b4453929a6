"""A stand-in for the agent backend, for development and tests.

It serves the UI's files, GET /api/status, any method on /api/echo, and the WebSocket /api/ws?token=, which answers each
line of a message as one JSON-RPC call. Everything under /api/ wants the session token. A call answers what it was asked,
but for a "prompt" whose text is a command to the agent (agent.py tells which there are). The private support paths are
for the shell alone (support.py).

Tests ask it what it saw and tell it what to do:
  GET /api/dev/env         its environment
  GET /api/dev/requests    the last requests, as {method, path, headers, body}
  GET /api/dev/support     the diagnostics and messages that it has for the support team
  POST /api/dev/say        one command, or a list of them:
    {"exit": 3}                       end with this exit code
    {"print": "text", "times": 1000}  write to standard output; "to": "stderr" for the other stream
    {"answer": "/api/x", "status": 404, "body": "text", "type": "text/plain"}
                                      from now on answer this path so; without "status" as usual again
    {"before": "/api/x", "do": [...]} carry out these commands when the next such request comes; with "after" once the
                                      work is done, but before the answer
    {"ignore": "SIGTERM"}             stay when asked to end
    {"wait": 2.5}                     pause, in seconds; null waits for ever
The environment variable QUOR_DEV_BACKEND holds commands that run before it listens, so that it is ready late or never.
"""

import argparse
import hmac
import json
import os
import signal
import socketserver
import sys
import threading
import time
from collections import deque
from http.server import BaseHTTPRequestHandler
from pathlib import Path
from urllib.parse import parse_qs, unquote, urlsplit

from quor_cli import __version__, agent, support
from quor_cli.websocket import accept_key, receive_text, send_text

TYPES = {".html": "text/html", ".js": "text/javascript", ".css": "text/css", ".svg": "image/svg+xml", ".png": "image/png"}
INDEX = b"<!doctype html><title>Quor</title><p>No UI files here."

answers = {}
moments = {}
requests = deque(maxlen=1000)
token = os.environ.get("QUOR_DESKTOP_SESSION_TOKEN", "")


def obey(commands):
    for command in commands if isinstance(commands, list) else [commands]:
        if "exit" in command:
            sys.stdout.flush()
            os._exit(command["exit"])
        elif "print" in command:
            stream = sys.stderr if command.get("to") == "stderr" else sys.stdout
            stream.write(command["print"] * command.get("times", 1))
            stream.flush()
        elif "answer" in command:
            answers[command["answer"]] = command if "status" in command else None
        elif "do" in command:
            when = "before" if "before" in command else "after"
            moments[when, command[when]] = command["do"]
        elif "ignore" in command:
            signal.signal(getattr(signal, command["ignore"]), signal.SIG_IGN)
        elif "wait" in command:
            time.sleep(command["wait"]) if command["wait"] is not None else threading.Event().wait()
        else:
            raise ValueError(f"unknown command: {command}")


class Handler(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def handle_any(self):
        url = urlsplit(self.path)
        data = self.rfile.read(int(self.headers.get("Content-Length") or 0))
        body = data.decode()
        if not url.path.startswith("/api/"):
            return self.send_file(url.path)
        given = parse_qs(url.query).get("token", [""])[0] if url.path == "/api/ws" else None
        if given is None:
            given = self.headers.get("X-Quor-Session-Token", "")
        if not token or not hmac.compare_digest(given.encode(), token.encode()):
            return self.send_json({"detail": "Wrong session token"}, 401)
        if not url.path.startswith("/api/dev/"):
            headers = dict(self.headers)
            requests.append({"method": self.command, "path": self.path, "headers": headers, "body": body})
        obey(moments.pop(("before", url.path), []))
        answer = answers.get(url.path)
        if answer:
            return self.send_bytes(answer["status"], answer.get("type", "application/json"), answer.get("body", "").encode())
        if url.path == "/api/status":
            return self.send_json({"status": "ok", "version": __version__})
        if url.path.startswith((support.DIAGNOSTICS, support.ATTACHMENTS)):
            proof = self.headers.get("X-Quor-Diagnostic-Request-Proof", "")
            status, reply = support.answer(self.command, self.path, data, proof)
            obey(moments.pop(("after", url.path), []))
            return self.send_json(reply, status)
        if url.path == "/api/dev/support":
            return self.send_json(support.load())
        if url.path == "/api/echo":
            return self.send_json(requests[-1])
        if url.path == "/api/ws":
            return self.serve_websocket()
        if url.path == "/api/dev/env":
            return self.send_json(dict(os.environ))
        if url.path == "/api/dev/requests":
            return self.send_json(list(requests))
        if url.path == "/api/dev/say" and self.command == "POST":
            commands = json.loads(body)
            commands = commands if isinstance(commands, list) else [commands]
            # The answer says that what comes next is prepared for; only an end or a pause has to follow it.
            prepared = next((n for n, command in enumerate(commands) if "exit" in command or "wait" in command), len(commands))
            obey(commands[:prepared])
            self.send_json({"ok": True})
            return obey(commands[prepared:])
        # A path without a service gets the UI's page, which is how a client notices that the service is missing.
        return self.send_file("/")

    do_GET = do_POST = do_PUT = do_PATCH = do_DELETE = handle_any

    def send_json(self, value, status=200):
        self.send_bytes(status, "application/json", json.dumps(value).encode())

    def send_bytes(self, status, content_type, data):
        self.send_response(status)
        self.send_header("Content-Type", content_type)
        self.send_header("Content-Length", str(len(data)))
        self.end_headers()
        self.wfile.write(data)

    def send_file(self, path):
        root = Path(os.environ.get("QUOR_WEB_DIST") or ".").resolve()
        file = (root / unquote(path).lstrip("/")).resolve()
        if not file.is_relative_to(root) or not file.is_file():
            file = root / "index.html"
        data = file.read_bytes() if file.is_file() else INDEX
        self.send_bytes(200, TYPES.get(file.suffix, "application/octet-stream"), data)

    def serve_websocket(self):
        self.send_response(101)
        self.send_header("Upgrade", "websocket")
        self.send_header("Connection", "Upgrade")
        self.send_header("Sec-WebSocket-Accept", accept_key(self.headers.get("Sec-WebSocket-Key", "")))
        self.end_headers()
        self.close_connection = True
        while (message := receive_text(self.rfile, self.wfile)) is not None:
            for line in message.splitlines():
                send_text(self.wfile, json.dumps(answer_call(line)))

    def log_message(self, *_):
        """Only what a test asks for is written to the output."""


def answer_call(line):
    try:
        call = json.loads(line)
        params = call.get("params")
        if call["method"] == "prompt":
            said = agent.answer(params["text"], params.get("session", "main"))
            params = {**params, "text": said or params["text"]}
        result = {"method": call["method"], "params": params}
        return {"jsonrpc": "2.0", "id": call.get("id"), "result": result}
    except (ValueError, KeyError, TypeError, AttributeError):
        return {"jsonrpc": "2.0", "id": None, "error": {"code": -32700, "message": "Not a JSON-RPC call"}}


class Server(socketserver.ThreadingTCPServer):
    daemon_threads = True
    # On Windows this option would let two servers share a port.
    allow_reuse_address = os.name == "posix"

    def handle_error(self, request, client_address):
        # Clients may leave in the middle of an answer.
        if not isinstance(sys.exception(), OSError):
            super().handle_error(request, client_address)


def end_with_parent():
    """A shell that was killed can't end its backend any more."""
    parent = os.getppid()
    while os.getppid() == parent:
        time.sleep(1)
    os._exit(0)


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("command", choices=["dashboard"])
    parser.add_argument("--no-open", action="store_true")
    parser.add_argument("--host", default="127.0.0.1")
    parser.add_argument("--port", type=int, required=True)
    options = parser.parse_args()
    threading.Thread(target=end_with_parent, daemon=True).start()
    obey(json.loads(os.environ.get("QUOR_DEV_BACKEND") or "[]"))
    with Server((options.host, options.port), Handler) as server:
        print(f"Stand-in backend listening on port {options.port}", flush=True)
        server.serve_forever()


if __name__ == "__main__":
    main()
