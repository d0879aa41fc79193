import { i18n, translate } from '@/locales'

/** Says why the local node has refused something. */
export function gateRefusalText(code: string): string {
  const key = `node_gate.refusal.${code}`
  return i18n.global.te(key, 'en')
    ? translate(key)
    : translate('node_gate.refusal.unknown', { code })
}
