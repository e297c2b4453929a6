/**
 * Runs in the page's own world, before its scripts: what asks the user for something first lets the shell decide.
 * Proxies look and behave like the functions behind them.
 */
export function askFirst(channel: string): void {
  const waiting: ((isRefused: boolean) => void)[] = [];
  const dispatch = document.dispatchEvent.bind(document);
  document.addEventListener(`${channel}-answer`, (event) => {
    const { question, isRefused } = (event as CustomEvent<{ question: number; isRefused: boolean }>).detail;
    waiting[question]?.(isRefused);
  });
  const ask = (permission: string, mediaTypes: string[] = [], script?: string) =>
    new Promise<void>((resolve, reject) => {
      const answered = (isRefused: boolean) => {
        if (isRefused) reject(new TypeError('Failed to register a ServiceWorker'));
        else resolve();
      };
      const detail = JSON.stringify({ question: waiting.push(answered) - 1, permission, mediaTypes, script });
      dispatch(new CustomEvent(`${channel}-question`, { detail }));
    });
  const wrap = <Name extends string>(
    owner: { [key in Name]: (...args: never[]) => unknown } | undefined,
    name: Name,
    question: (args: unknown[]) => Promise<void>,
  ) => {
    const original = owner && Object.getOwnPropertyDescriptor(owner, name);
    if (!original) return;
    const { apply } = Reflect;
    const value = new Proxy(original.value, {
      apply: (target, self, args) => {
        const result = question(args).then(() => apply(target, self, args));
        return name === 'getCurrentPosition' ? undefined : result;
      },
    });
    Object.defineProperty(owner, name, { ...original, value });
  };
  wrap(globalThis.Geolocation?.prototype, 'getCurrentPosition', () => ask('geolocation'));
  wrap(globalThis.Notification, 'requestPermission', () => ask('notifications'));
  wrap(globalThis.Clipboard?.prototype, 'readText', () => ask('clipboard-read'));
  wrap(globalThis.MediaDevices?.prototype, 'getUserMedia', ([wanted]) => {
    const { audio, video } = { ...(wanted as MediaStreamConstraints) };
    return ask('media', [...(audio ? ['audio'] : []), ...(video ? ['video'] : [])]);
  });
  // In a frame of another site Chromium lets nobody hold the request for the worker's script.
  if (self === top || location.ancestorOrigins[location.ancestorOrigins.length - 1] === location.origin) return;
  wrap(globalThis.ServiceWorkerContainer?.prototype, 'register', async ([script]) => {
    const address = String(script);
    if (URL.canParse(address, document.baseURI)) await ask('', [], new URL(address, document.baseURI).href);
  });
}

/** Runs in the engine's own world of the same document, which alone can reach the engine. */
export function passQuestions(binding: string, channel: string): void {
  const send = (globalThis as unknown as Record<string, (question: string) => void>)[binding]!;
  document.addEventListener(`${channel}-question`, (event) => {
    const question = JSON.parse((event as CustomEvent<string>).detail);
    send(JSON.stringify({ ...question, url: location.href, isMainFrame: self === top }));
  });
  Object.assign(globalThis, {
    quorAnswer: (question: number, isRefused: boolean) => {
      document.dispatchEvent(new CustomEvent(`${channel}-answer`, { detail: { question, isRefused } }));
    },
  });
}
