import { currentLocale, translate } from '@/locales'
import { dateFormat, isSameDay, timeOfDay } from '@/locales/dates'
import { MUTE_FOREVER, type MutePreset } from '@/protocol/time'

const DAY_AND_TIME = {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
} as const

/** The mutes to offer for a chat. Only a muted one can be turned off. */
export const mutePresets = (isMuted: boolean): readonly MutePreset[] => [
  'hour',
  'day',
  'week',
  'month',
  'forever',
  ...(isMuted ? ['off' as const] : []),
]

/** Describes a mute that ends at `mutedUntil` (ms). The caller checks that it is still in effect. */
export function muteStatusText(mutedUntil: number | undefined, now = Date.now()): string {
  if (!mutedUntil) return ''
  if (mutedUntil >= MUTE_FOREVER) return translate('chat.mute.muted_forever')
  return translate('chat.mute.muted_until', { until: formatMuteUntil(mutedUntil, now) })
}

/** Formats the end of a mute: the time of day, preceded by the date unless that is today. */
export function formatMuteUntil(time: number | undefined, now = Date.now()): string {
  const end = new Date(time || Number.NaN)
  if (Number.isNaN(end.getTime())) return ''
  if (isSameDay(end, new Date(now))) return timeOfDay(end, currentLocale())
  return dateFormat(currentLocale(), DAY_AND_TIME).format(end)
}
