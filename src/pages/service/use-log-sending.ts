/*
 * Lets a user pick a period of the log and a chat, shows how large that part of the log is, and
 * sends it. Each change of period starts a new measurement, and its result decides the size text
 * and whether sending is allowed. Sending works out the start time afresh, so the file can differ
 * slightly from what was measured.
 */
import { computed, shallowRef, watch } from 'vue'
import type { CommandValues, ContractClient } from '@/client/contract/types'
import { translate as t } from '@/locales'
import { useBusy } from '@/stores/use-busy'
import { showOutcome } from '@/shell/dialogs/toast'

export const LOG_PERIODS = ['15m', '1h', 'start'] as const
type LogPeriod = (typeof LOG_PERIODS)[number]

const REFUSAL_KEYS = new Map([
  ['too-large', 'profile.devtools.log_refused_large'],
  ['not-found', 'profile.devtools.log_empty'],
  ['unsupported', 'profile.devtools.log_refused_here'],
])

/**
 * In milliseconds since the epoch. For '1h' this is now minus 3,600,000; 0 takes in the whole log.
 */
const startOf = (period: LogPeriod): number =>
  period === 'start' ? 0 : Date.now() - (period === '1h' ? 60 : 15) * 60_000

/**
 * Never gives less than 1, so a log of 100 bytes does not show as 0.
 */
const kilobytes = (bytes: number): number => Math.max(1, Math.round(bytes / 1024))

/** Measures the log of a chosen period, and sends it to a chosen chat as a file. */
export function useLogSending(contract: Pick<ContractClient, 'command'>) {
  const period = shallowRef<LogPeriod>('15m')
  const chat = shallowRef('')
  /** Undefined until the log has been measured, and if there is no log to measure. */
  const size = shallowRef<CommandValues['log.measure']>()
  const { busy: sending, whileBusy } = useBusy()

  watch(
    period,
    async (_period, _previous, onCleanup) => {
      // The answer for an earlier period may arrive after the next period was chosen. The cleanup
      // marks it as stale, so it cannot overwrite the newer size.
      let isLatest = true
      onCleanup(() => (isLatest = false))
      const answer = await contract.command('log.measure', { since: startOf(period.value) })
      if (isLatest) size.value = answer.ok ? answer.value : undefined
    },
    { immediate: true },
  )

  // A limit of 0 never makes a log too large, and a log of exactly the limit still passes.
  const isTooLarge = computed(() =>
    Boolean(size.value?.limit && size.value.bytes > size.value.limit),
  )
  const canSend = computed(
    () => Boolean(chat.value && size.value?.bytes) && !isTooLarge.value && !sending.value,
  )
  const sizeText = computed(() => {
    if (!size.value) return undefined
    const { bytes, lines, limit } = size.value
    if (!bytes) return t('profile.devtools.log_empty')
    const key = isTooLarge.value ? 'profile.devtools.log_too_large' : 'profile.devtools.log_size'
    return t(key, { kb: kilobytes(bytes), limit: kilobytes(limit), lines })
  })

  async function send(): Promise<void> {
    if (!canSend.value) return
    const params = { chat: chat.value, since: startOf(period.value) }
    const answer = await whileBusy(() => contract.command('log.send', params))
    if (answer.ok)
      showOutcome('success', t('profile.devtools.log_sent', { name: answer.value.name }))
    else showOutcome('danger', t(REFUSAL_KEYS.get(answer.code) ?? 'profile.devtools.log_refused'))
  }

  return { period, chat, sizeText, canSend, sending, send }
}
