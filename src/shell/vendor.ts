export const APP_NAME = 'Quor';
/** Under a reserved domain, which nobody can own, until the release configuration names the real ones. */
export const PRODUCT_SITE = 'https://quor.example';
export const DEFAULT_SERVER_BASE = 'https://api.quor.example';
