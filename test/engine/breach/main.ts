/*
 * Starts the breach from the command line with seed, requests and moves.
 */
import { breach } from './breach.js';

const [seed = Math.floor(Math.random() * 2 ** 31), requests = 5000] = process.argv.slice(2, 4).map(Number);
console.log(`seed ${seed}, ${requests} requests`);
await breach({ seed, requests, only: process.argv.slice(4) });
