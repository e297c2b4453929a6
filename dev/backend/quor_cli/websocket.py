"""As much of the WebSocket protocol as a development server needs."""

import base64
import hashlib

ACCEPT_SUFFIX = "258EAFA5-E914-47DA-95CA-C5AB0DC85B11"
CONTINUATION, TEXT, CLOSE, PING, PONG = 0, 1, 8, 9, 10


def accept_key(key):
    return base64.b64encode(hashlib.sha1((key + ACCEPT_SUFFIX).encode()).digest()).decode()


def send_frame(stream, kind, data):
    size = len(data)
    if size < 126:
        head = bytes([0x80 | kind, size])
    elif size < 65536:
        head = bytes([0x80 | kind, 126]) + size.to_bytes(2, "big")
    else:
        head = bytes([0x80 | kind, 127]) + size.to_bytes(8, "big")
    stream.write(head + data)
    stream.flush()


def send_text(stream, text):
    send_frame(stream, TEXT, text.encode())


def receive_frame(stream):
    head = stream.read(2)
    if len(head) < 2:
        return True, CLOSE, b""
    size = head[1] & 0x7F
    if size > 125:
        size = int.from_bytes(stream.read(2 if size == 126 else 8), "big")
    mask = stream.read(4) if head[1] & 0x80 else bytes(4)
    data = bytes(byte ^ mask[index % 4] for index, byte in enumerate(stream.read(size)))
    return bool(head[0] & 0x80), head[0] & 0x0F, data


def receive_text(stream, replies):
    """The next whole message, or None once the connection ends. Pings are answered meanwhile."""
    parts = []
    while True:
        final, kind, data = receive_frame(stream)
        if kind == CLOSE:
            send_frame(replies, CLOSE, data)
            return None
        if kind == PING:
            send_frame(replies, PONG, data)
        elif kind in (TEXT, CONTINUATION):
            parts.append(data)
            if final:
                return b"".join(parts).decode()
