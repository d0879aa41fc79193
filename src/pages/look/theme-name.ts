import { i18n, translate } from '@/locales'
import type { ThemeInfo } from '@/themes/theme-service'

/** Returns the translated name of a built-in theme, or the name that a theme's author gave it. */
export const themeName = ({ id, name, origin }: ThemeInfo): string =>
  origin === 'builtin'
    ? translate(`profile.appearance.theme_${id}`)
    : name || translate('theme.editor.untitled')

export function themeDescription({ id, base, origin }: ThemeInfo): string {
  const key = `profile.appearance.theme_${id}_desc`
  if (origin === 'builtin' && i18n.global.te(key, 'en')) return translate(key)
  const words = translate(`theme.message.base_${base}`)
  return origin === 'mine' ? `${words} · ${translate('profile.appearance.theme_mine')}` : words
}
