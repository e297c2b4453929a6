import { workerData } from 'node:worker_threads';
import { type InstanceMessage, sendMessage } from './instance-message.js';

/** Sends one message while the main thread waits for `signal` to become 1 (received) or 2 (not received). */
const { address, message, signal } = workerData as { address: string; message: InstanceMessage; signal: Int32Array };

const received = await sendMessage(address, message);
Atomics.store(signal, 0, received ? 1 : 2);
Atomics.notify(signal, 0);
