/**
 * Holds one WebSocket to the backend and matches JSON-RPC answers to calls by their id. `connect`
 * first drops what is left of an earlier connection through `#lose`, then reports progress through
 * `#set`, which tells the listeners. Calls are refused until the socket is open.
 */
const desktop = window.quorDesktop;

/** How the page stands with the agent backend. Listeners hear every change. */
export class Connection extends EventTarget {
  state = 'starting';
  detail = '';
  #socket = null;
  /**
   * Counts on across reconnections, so an id is not used twice.
   */
  #lastCall = 0;
  #waiting = new Map();

  constructor() {
    super();
    desktop.onBackendExit(({ code, signal, error }) => {
      // Comes first: with `#socket` cleared, the socket's later `close` event is ignored and can't
      // overwrite the reason set here.
      this.#lose();
      this.#set('stopped', error ?? `The backend ended (${signal ?? `code ${code}`}).`);
    });
    // A machine that slept has dropped the socket without telling anybody.
    desktop.onPowerResume(() => this.connect());
  }

  async connect() {
    this.#lose();
    this.#set('starting', '');
    try {
      await desktop.getConnection();
      const socket = new WebSocket(await desktop.getGatewayWsUrl());
      this.#socket = socket;
      socket.addEventListener('open', () => this.#set('connected', ''));
      socket.addEventListener('message', ({ data }) => this.#receive(JSON.parse(data)));
      socket.addEventListener('close', () => {
        // `close` arrives late. Without this test an old socket's event would tear down the
        // connection that replaced it.
        if (this.#socket !== socket) return;
        this.#lose();
        this.#set('stopped', 'The connection to the backend was lost.');
      });
    } catch (error) {
      this.#set('stopped', error.message);
    }
  }

  /** Forgets a failed start and tries again. */
  async restart() {
    await desktop.resetBootstrap();
    await this.connect();
  }

  call(method, params) {
    if (this.state !== 'connected') return Promise.reject(new Error('The backend is not connected.'));
    const id = ++this.#lastCall;
    this.#socket.send(JSON.stringify({ jsonrpc: '2.0', id, method, params }));
    return new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }));
  }

  #receive({ id, result, error }) {
    // A message whose id nobody waits for finds no call and is passed over.
    const call = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) call?.reject(new Error(error.message));
    else call?.resolve(result);
  }

  #lose() {
    const socket = this.#socket;
    this.#socket = null;
    socket?.close();
    for (const { reject } of this.#waiting.values()) reject(new Error('The connection was lost before the answer.'));
    this.#waiting.clear();
  }

  #set(state, detail) {
    this.state = state;
    this.detail = detail;
    this.dispatchEvent(new Event('change'));
  }
}
