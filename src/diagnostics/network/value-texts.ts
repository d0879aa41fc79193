import { currentLocale } from '@/locales'
import { dateAndTime } from '@/locales/dates'

/** Cuts a text to `width` characters, the last three of which are then dots. */
export const shortText = (text: string, width: number): string =>
  text.length <= width ? text : `${text.slice(0, width - 3)}...`

export const timeText = (time: Date | number): string => dateAndTime(time, currentLocale())

/** Joins a value and its remark with a middle dot. Pass false for no remark. */
export const withRemark = (value: string | number, remark: string | false): string =>
  remark ? `${value} · ${remark}` : String(value)
