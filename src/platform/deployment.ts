// Values that a deployment may set at build time.

/**
 * The password used to seal keys until the user sets their own. It must never change once users
 * have keys: anything sealed with it could no longer be opened.
 */
export const DEFAULT_PASSWORD: string = import.meta.env.VITE_SEAL_PASSWORD || 'kiv-open-seal-v1'

/** The relay to connect to when the runtime configuration does not specify one. */
export const builtInServerUrl: string = import.meta.env.VITE_SERVER_URL || 'relay.kiv.example'
