// The rows of the network view's cards about the messaging engine: its guard, queues and chores.

import type { DiagnosticsValue, GuardValue } from '@/client/contract/types'
import { translate as t } from '@/locales'
import { codeFact, type Fact, fact } from '../fact'
import { guardStateOf } from '@/client/contract/guard-state'
import { shortText, timeText, withRemark } from './value-texts'

/**
 * Absent parts of the guard's state become undefined values, and such facts are not shown. Without
 * a `duty`, the four duty rows therefore disappear together.
 */
export function guardFacts(guard: GuardValue, silencedChats: number | undefined): Fact[] {
  const { keeper, answered, duty } = guard
  // This text is also built when there is no duty, but the row below uses it only with one.
  // "Never" thus means a duty that has not been asked, not a missing duty.
  const asked = duty?.asked ? timeText(duty.asked) : t('network.guard_duty_asked_never')
  return [
    fact('network.guard_state', t(`network.guard_${guardStateOf(guard)}`), 'guard-state'),
    codeFact('network.guard_keeper', keeper && shortText(keeper, 28), 'guard-keeper'),
    fact('network.guard_answered', answered ? timeText(answered) : undefined, 'guard-answered'),
    fact('network.guard_silenced', silencedChats, 'guard-silenced'),
    codeFact('network.guard_duty_vault', duty && shortText(duty.vault, 28), 'guard-duty-vault'),
    fact('network.guard_duty_asked', duty && asked, 'guard-duty-asked'),
    fact('network.guard_duty_forwarded', duty?.forwarded, 'guard-duty-forwarded'),
    fact('network.guard_duty_pushed', duty?.pushed, 'guard-duty-pushed'),
  ]
}

/**
 * Each name is a key of `receive` and also the end of a translation key and of a test ID, so all
 * of them must change together.
 */
const FRAME_CLASSES = ['blob', 'calls', 'ephemeral', 'files'] as const

export function queueFacts(receive: DiagnosticsValue['receive']): Fact[] {
  const { queued, lanes, load } = receive
  // The operator must be `||`, since a length of 0 has to fall through to the text for empty
  // lanes. Missing lanes get the text for unknown instead, and three lanes simply give 3.
  const laneCount = lanes?.length || t(`network.receive_lanes_${lanes ? 'empty' : 'unknown'}`)
  // A share of 0.42 becomes "42%", with a remark if the engine is overloaded. Without `load` the
  // value stays undefined, which hides the row.
  const lag =
    load &&
    withRemark(
      `${Math.round(load.share * 100)}%`,
      load.overloaded && t('network.receive_overloaded'),
    )
  return [
    fact('network.receive_queued', queued, 'receive-queued'),
    fact('network.receive_lanes', laneCount, 'receive-lanes'),
    ...(lanes ?? []).map((lane) => ({ label: shortText(lane.chat, 28), value: lane.queued })),
    fact('network.receive_load', lag),
    ...FRAME_CLASSES.map((name) => {
      const depth = receive[name]
      // A peak of 0 or a missing one gives false, which `withRemark` takes as no remark, so only
      // the queued number is shown.
      const peak = depth?.peak ? t('network.receive_peak', { count: depth.peak }) : false
      return fact(`network.receive_${name}`, depth && withRemark(depth.queued, peak))
    }),
  ]
}

/**
 * A period of 30,000 ms adds the remark "30s", while a period of 0 adds none. The name serves as
 * the label untranslated, and as the end of the test ID.
 */
export const wakeupFacts = (wakeups: NonNullable<DiagnosticsValue['wakeups']>): Fact[] =>
  wakeups.map(({ name, minute, total, period }) => ({
    label: name,
    value: withRemark(
      t('network.wakeups_row', { minute, total }),
      period > 0 && `${Math.round(period / 1000)}s`,
    ),
    testId: `wakeup-${name}`,
  }))

export function choreFacts(chores: NonNullable<DiagnosticsValue['chores']>): Fact[] {
  const { wipeFailed, retireFailed, lastWipeError, lastWipeAt } = chores
  // The default makes a missing count equal to 0, and both give the text for no failures.
  const outcome = (count = 0) =>
    t(count ? 'network.chores_failed' : 'network.chores_clean', { count })
  // The last row carries the time of the last wipe as its label and the error as its value. It is
  // hidden while there is no error.
  return [
    fact('network.chores_wipe', outcome(wipeFailed), 'chores-wipe'),
    fact('network.chores_retire', outcome(retireFailed), 'chores-retire'),
    {
      label: lastWipeAt ? timeText(lastWipeAt) : '',
      value: lastWipeError,
      testId: 'chores-wipe-error',
    },
  ]
}

export const paceFacts = ({ inFlight, deferred }: DiagnosticsValue['history']): Fact[] => [
  fact('network.history_inflight', inFlight),
  fact('network.history_deferred', deferred, 'history-deferred'),
]
