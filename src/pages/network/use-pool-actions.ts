/*
 * Adds, updates, checks and removes network pools through the chat store, and reports each outcome
 * in a toast. The three commands that change a pool record pass the store's answer to `report`,
 * which picks the toast and hands back whether it worked. A check has no such final answer: it
 * starts a retry and then watches the connection status.
 */
import { until } from '@vueuse/core'
import type { CommandAnswer, CommandParams, PoolEntry } from '@/client/contract/types'
import { translate as t } from '@/locales'
import { refusalWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { useChatStore } from '@/stores/chat'
import { escapeHtml } from '@/text/escape-html'
import { poolRelayStatus } from '@/views/chat/notices/pool-status'
import { showOutcome } from '@/shell/dialogs/toast'
import { SERVER_CHECK_TIMEOUT_MS } from './check-server'

/** The pool commands with their questions and toasts. `add` and `save` return whether they worked. */
export function usePoolActions() {
  const store = useChatStore()
  const statusOf = (pool: PoolEntry) => poolRelayStatus(store.connectionSnapshot, pool)

  async function add(params: CommandParams['pool.add']): Promise<boolean> {
    const { slug, name } = params
    // A slug that a known pool already uses is refused here, without a store call, so that the
    // toast can name the pool that has it.
    const holder = store.poolsSnapshot.pools.find((pool) => pool.slug === slug)
    if (holder) {
      showOutcome('danger', t('pool.toast.slug_taken', { slug, name: holder.name }))
      return false
    }
    const answer = await store.addPoolRecord(params)
    return report(answer, t('pool.toast.added', { name }), 'pool.toast.add_failed')
  }

  async function save(params: CommandParams['pool.update']): Promise<boolean> {
    const stored = store.poolsSnapshot.pools.find(({ id }) => id === params.pool)
    // The name for the toast is the new one if the update carries it, otherwise the stored one.
    const { name } = { ...stored, ...params }
    const answer = await store.updatePoolRecord(params)
    const success = t('pool.toast.updated', { name })
    return report(answer, success, 'pool.section.update_failed')
  }

  async function check(pool: PoolEntry): Promise<void> {
    const { name } = pool
    // A successful retry is not yet a connection, so the status is watched as well. On timeout
    // `until` resolves with the current value, here false, instead of throwing, and the failure
    // toast follows.
    const { ok } = await store.retryPool(pool)
    const isConnected = () => statusOf(pool) === 'connected'
    if (ok && (await until(isConnected).toBe(true, { timeout: SERVER_CHECK_TIMEOUT_MS })))
      showOutcome('success', t('pool.section.connected', { name }))
    else showOutcome('danger', t('pool.section.connect_failed', { name }))
  }

  async function remove({ id, name }: PoolEntry): Promise<void> {
    const question = t('pool.section.delete_message', { name: escapeHtml(name) })
    if (!(await confirmDialog.confirmDestructive(t('pool.section.delete_title'), question))) return
    const answer = await store.removePoolRecord({ pool: id })
    report(answer, t('pool.section.deleted', { name }), 'pool.section.delete_failed')
  }

  return { statusOf, add, save, check, remove }
}

function report(answer: CommandAnswer<unknown>, success: string, failureKey: string): boolean {
  if (answer.ok) showOutcome('success', success)
  else showOutcome('danger', refusalWords(answer, t, failureKey))
  return answer.ok
}
