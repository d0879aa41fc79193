/*
 * Picks the crossed-out bell for muted, the plain one otherwise.
 */
import { notificationsOffOutline, notificationsOutline } from 'ionicons/icons'

export const muteIcon = (isMuted: boolean): string =>
  isMuted ? notificationsOffOutline : notificationsOutline
