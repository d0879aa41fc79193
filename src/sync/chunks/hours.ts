/** The UTC hours of a day, "00" to "23". */
export const HOURS = Array.from({ length: 24 }, (_, hour) => String(hour).padStart(2, '0'))
