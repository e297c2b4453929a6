/*
 * Runs browse with a seed and a step count from the command line and prints both first, so a
 * random run can be repeated.
 */
import { browse } from './day.js';

const [seed = Math.floor(Math.random() * 2 ** 31), steps = 2000] = process.argv.slice(2).map(Number);
console.log(`seed ${seed}, ${steps} steps`);
await browse({ seed, steps });
