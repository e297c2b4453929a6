export * from './dom/index.js';
