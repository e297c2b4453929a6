/** Which download, channel and campaign brought the user here; a field that was never seen is absent. */
export interface LaunchAttribution {
  downloadId?: string;
  channel?: string;
  campaign?: string;
}

const DOWNLOAD_ID = /^dl_[A-Za-z0-9_-]{8,93}$/;
const CHANNEL_MAX_CHARS = 64;
const CAMPAIGN_MAX_CHARS = 128;

/** Where each field is found: a command-line flag, an environment variable, a parameter of a `quor://` link. */
const SOURCES: [field: keyof LaunchAttribution, flag: string, variable: string, parameter: string][] = [
  ['downloadId', '--quor-download-id=', 'QUOR_DOWNLOAD_ID', 'download_id'],
  ['channel', '--quor-channel=', 'QUOR_CHANNEL', 'channel'],
  ['campaign', '--quor-campaign=', 'QUOR_CAMPAIGN', 'campaign'],
];

/** Reads command-line arguments and links; the last valid value of a field wins, and the environment comes last. */
export function parseLaunchAttribution(
  values: readonly unknown[] = [],
  env: NodeJS.ProcessEnv = process.env,
): LaunchAttribution {
  const found: LaunchAttribution = {};
  const set = (field: keyof LaunchAttribution, text: string) => {
    const value = validValue(field, text.trim());
    if (value) found[field] = value;
  };
  for (const input of values.map(String)) {
    const link = /^quor:\/\//i.test(input) ? parseLink(input) : null;
    for (const [field, flag, , parameter] of SOURCES) {
      if (input.startsWith(flag)) set(field, input.slice(flag.length));
      else if (link) set(field, link.searchParams.get(parameter) ?? '');
    }
  }
  for (const [field, , variable] of SOURCES) set(field, env[variable] ?? '');
  return found;
}

function validValue(field: keyof LaunchAttribution, text: string): string {
  if (field === 'downloadId') return DOWNLOAD_ID.test(text) ? text : '';
  return text.slice(0, field === 'channel' ? CHANNEL_MAX_CHARS : CAMPAIGN_MAX_CHARS);
}

function parseLink(text: string): URL | null {
  try {
    return new URL(text);
  } catch {
    // Anyone can make such a link; one that is no address says nothing.
    return null;
  }
}

/** The process's attribution, kept up to date as links and second launches arrive. */
export class LaunchAttributionRecord {
  #current: LaunchAttribution;
  readonly #env: NodeJS.ProcessEnv;
  readonly #onUpdate: (attribution: LaunchAttribution) => void;

  constructor(options: {
    argv: readonly string[];
    env?: NodeJS.ProcessEnv;
    /** Tells the UI page, when there is one. */
    onUpdate: (attribution: LaunchAttribution) => void;
  }) {
    this.#env = options.env ?? process.env;
    this.#onUpdate = options.onUpdate;
    this.#current = parseLaunchAttribution(options.argv, this.#env);
  }

  get current(): LaunchAttribution {
    return { ...this.#current };
  }

  /** Answers whether the values or the environment held anything. */
  updateLaunchAttribution(values: readonly string[]): boolean {
    const found = parseLaunchAttribution(values, this.#env);
    if (!Object.keys(found).length) return false;
    this.#current = { ...this.#current, ...found };
    this.#onUpdate(this.current);
    return true;
  }
}
