"""Checks Ed25519 signatures (RFC 8032), which Python's standard library can't. Slow, and for public values only."""

import hashlib

PRIME = 2**255 - 19
ORDER = 2**252 + 27742317777372353535851937790883648493
D = -121665 * pow(121666, -1, PRIME) % PRIME
ROOT_OF_MINUS_ONE = pow(2, (PRIME - 1) // 4, PRIME)
ZERO = (0, 1, 1, 0)


def decode(data):
    """The point of these 32 bytes as (x, y, z, t) with x/z, y/z and x*y = z*t; fails for bytes that are no point."""
    number = int.from_bytes(data, "little")
    y, sign = number & (2**255 - 1), number >> 255
    square = (y * y - 1) * pow(D * y * y + 1, -1, PRIME) % PRIME
    x = pow(square, (PRIME + 3) // 8, PRIME)
    if x * x % PRIME != square:
        x = x * ROOT_OF_MINUS_ONE % PRIME
    if y >= PRIME or x * x % PRIME != square or (x == 0 and sign):
        raise ValueError("not a point of the curve")
    if x & 1 != sign:
        x = PRIME - x
    return x, y, 1, x * y % PRIME


BASE = decode((4 * pow(5, -1, PRIME) % PRIME).to_bytes(32, "little"))


def add(one, other):
    a = (one[1] - one[0]) * (other[1] - other[0]) % PRIME
    b = (one[1] + one[0]) * (other[1] + other[0]) % PRIME
    c = 2 * one[3] * other[3] * D % PRIME
    d = 2 * one[2] * other[2] % PRIME
    e, f, g, h = b - a, d - c, d + c, b + a
    return e * f % PRIME, g * h % PRIME, f * g % PRIME, e * h % PRIME


def multiply(factor, point):
    product = ZERO
    while factor:
        if factor & 1:
            product = add(product, point)
        point = add(point, point)
        factor >>= 1
    return product


def verify(public_key, message, signature):
    """Whether the holder of the key signed the message."""
    # A missing key would read as a number too, and as one that anybody can sign for.
    if len(public_key) != 32 or len(signature) != 64:
        return False
    factor = int.from_bytes(signature[32:], "little")
    try:
        key, commitment = decode(public_key), decode(signature[:32])
    except ValueError:
        return False
    digest = hashlib.sha512(signature[:32] + public_key + message).digest()
    left = multiply(factor, BASE)
    right = add(commitment, multiply(int.from_bytes(digest, "little") % ORDER, key))
    return (
        factor < ORDER
        and (left[0] * right[2] - right[0] * left[2]) % PRIME == 0
        and (left[1] * right[2] - right[1] * left[2]) % PRIME == 0
    )
