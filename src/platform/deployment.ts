// Values that a deployment may set at build time.

/**
 * The password under which keys rest while a person has set none.
 * It must never change once people hold keys: what was sealed under it would no longer open.
 */
export const DEFAULT_PASSWORD: string = import.meta.env.VITE_SEAL_PASSWORD || 'kiv-open-seal-v1'

/** The relay that a page calls whose configuration names none. */
export const builtInServerUrl: string = import.meta.env.VITE_SERVER_URL || 'relay.kiv.example'
