declare const engineBridge: import('../../../engine/contract.js').EngineBridge;

// The clear layer over a live tile: the visited page below must get neither the click nor the wheel.
(() => {
  addEventListener('click', () => engineBridge.send('quor:overview:tileClick'), true);
  addEventListener('wheel', ({ deltaX, deltaY }) => engineBridge.send('quor:overview:tileWheel', { deltaX, deltaY }), {
    capture: true,
    passive: true,
  });
})();
