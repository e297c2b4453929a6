/*
 * Checks the signed proof that goes with a private support request. One test takes a proof apart
 * and verifies its signature over material that it rebuilds itself; the other goes through the
 * input that must be refused before signing.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync, verify } from 'node:crypto';
import { test } from 'node:test';
import { createDiagnosticRequestProof, DIAGNOSTIC_REQUEST_PROOF_DOMAIN } from '../../src/support/index.js';

/**
 * The key is new in each run, so the signature can only be verified, not compared with a fixed
 * text.
 */
const { privateKey, publicKey } = generateKeyPairSync('ed25519');
const target = '/api/support/diagnostics/internal/queue?a=b';
/**
 * The accented letter takes two bytes in UTF-8.
 */
const body = Buffer.from('{"text":"é"}');

test('the proof covers method, target, time, nonce and body', () => {
  // The time is cut to 1234, and the nonce encodes the 18 bytes 0 to 17.
  const options = { now: () => 1234.9, randomBytes: (size: number) => Uint8Array.from({ length: size }, (_, i) => i) };
  const proof = createDiagnosticRequestProof(privateKey, ' post ', target, body, options);
  const [version, issued, nonce, signature, ...rest] = proof.split('.');
  assert.deepEqual([version, issued, nonce, rest], ['v2', '1234', 'AAECAwQFBgcICQoLDA0ODxAR', []]);
  // The domain comes first, then each line with its line end, then the raw body. Ed25519 does its
  // own hashing, hence null for the algorithm.
  const accepts = (lines: string[], bytes: Uint8Array) => {
    const material = [DIAGNOSTIC_REQUEST_PROOF_DOMAIN, ...lines.map((line) => `${line}\n`)].join('');
    return verify(null, Buffer.concat([Buffer.from(material), bytes]), publicKey, Buffer.from(signature!, 'base64url'));
  };
  // The method was given as ' post ', so it is trimmed and put in upper case before it is signed.
  assert.ok(accepts(['POST', target, '1234', nonce!], body));
  assert.ok(!accepts(['POST', `${target}c`, '1234', nonce!], body));
  assert.ok(!accepts(['POST', target, '1234', nonce!], new Uint8Array()));
  // The same request signed twice differs by its random nonce.
  assert.notEqual(
    createDiagnosticRequestProof(privateKey, 'GET', target, body),
    createDiagnosticRequestProof(privateKey, 'GET', target, body),
  );
});

test('refuses to sign anything but a private support call', () => {
  // The first case is wrong in every part and shows that the method is checked first. A line end
  // in a target would add a line to the signed material.
  const cases: [method: unknown, target: unknown, body: unknown, message: string][] = [
    ['', '', '', 'Diagnostic request method is invalid'],
    ['M-SEARCH', target, body, 'Diagnostic request method is invalid'],
    ['GET', undefined, body, 'Diagnostic request target is invalid'],
    ['GET', '/api/support/messages', body, 'Diagnostic request target is invalid'],
    ['GET', `${target}\nX`, body, 'Diagnostic request target is invalid'],
    ['GET', '/api/support/attachments/internal/x', 'text', 'Diagnostic request body must be a Buffer'],
  ];
  for (const [method, path, bytes, message] of cases) {
    assert.throws(() => createDiagnosticRequestProof(privateKey, method, path, bytes as Uint8Array), { message });
  }
  // The key is checked even before the method.
  assert.throws(() => createDiagnosticRequestProof(null, '', '', body), {
    message: 'Diagnostic signing key is required',
  });
});
