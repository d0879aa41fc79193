// Values that a deployment may set at build time.

/**
 * The password used to seal keys until the user sets their own. It must never change once users
 * have keys: anything sealed with it could no longer be opened.
 */
export const DEFAULT_PASSWORD: string = import.meta.env.VITE_SEAL_PASSWORD || 'kiv-open-seal-v1'

/** The relay to connect to when the runtime configuration does not specify one. */
export const builtInServerUrl: string = import.meta.env.VITE_SERVER_URL || 'relay.kiv.example'

/** The host that offers builds of the native apps, as an origin. By default, the page's own. */
export const downloadOrigin: string = import.meta.env.VITE_DOWNLOAD_ORIGIN || ''

/**
 * The hosts of two messengers to which invites can be sent: one takes a text, the other a link with
 * a text. Without its host, a messenger's button is hidden.
 */
export const shareHosts: { text: string; link: string } = {
  text: import.meta.env.VITE_TEXT_SHARE_HOST || '',
  link: import.meta.env.VITE_LINK_SHARE_HOST || '',
}
