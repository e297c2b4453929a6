declare const engineBridge: import('../../../engine/contract.js').EngineBridge;

// The dim layer over a visited page: a click or Escape means that the user wants the dialog gone.
(() => {
  const dismiss = () => engineBridge.send('quor:scrim:dismiss');
  addEventListener('click', dismiss, true);
  addEventListener('keydown', ({ key }) => key === 'Escape' && dismiss(), true);
})();
