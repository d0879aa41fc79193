import { onScopeDispose, shallowReactive } from 'vue'
import type { ContractClient, PresenceEntry, StopWatch } from '@/client/contract/types'
import { watchView } from '@/stores/chat/watch-view'
import { useNodeAway } from '@/stores/node/use-node-away'

interface BoundRow {
  element: Element
  peer: string | undefined
  stop?: StopWatch | undefined
}

/** Watches the other person's presence for each direct chat whose list row is in the viewport. */
export function useRowPresence(getContract: () => ContractClient) {
  const states = shallowReactive(new Map<string, PresenceEntry['state']>())
  const isNodeAway = useNodeAway()
  const rows = new Map<string, BoundRow>()
  const chatIds = new WeakMap<Element, string>()
  const observer = globalThis.IntersectionObserver && new IntersectionObserver(onVisibility)

  /** Call it with no element when the row unmounts. Repeated calls for a row are harmless. */
  function bindRow(element: Element | undefined, chatId: string, type?: string, peer?: string) {
    const bound = rows.get(chatId)
    if (bound && bound.element === element && bound.peer === peer) return
    unbind(chatId)
    if (!element || type !== 'direct') return
    rows.set(chatId, { element, peer })
    chatIds.set(element, chatId)
    if (observer) observer.observe(element)
    else startWatching(chatId)
  }

  function unbind(chatId: string): void {
    const bound = rows.get(chatId)
    if (!bound) return
    observer?.unobserve(bound.element)
    stopWatching(chatId)
    rows.delete(chatId)
  }

  function onVisibility(entries: IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting } of entries) {
      const chatId = chatIds.get(target) ?? ''
      if (isIntersecting) startWatching(chatId)
      else stopWatching(chatId)
    }
  }

  function startWatching(chat: string): void {
    const row = rows.get(chat)
    if (!row || row.stop) return
    row.stop = watchView(getContract(), 'presence', { chat }, ({ presence }) => {
      // A history bot can have a seat in a direct chat too.
      const entry = row.peer ? presence.find(({ id }) => id === row.peer) : presence[0]
      states.set(chat, entry?.state ?? 'unknown')
    })
  }

  function stopWatching(chatId: string): void {
    const row = rows.get(chatId)
    row?.stop?.()
    if (row) row.stop = undefined
    states.delete(chatId)
  }

  onScopeDispose(() => {
    for (const chatId of rows.keys()) unbind(chatId)
  })

  /** Returns "unknown" while the local node is away, because the last known presence is out of date. */
  const stateOf = (chatId: string) => (!isNodeAway.value && states.get(chatId)) || 'unknown'

  return { bindRow, states, stateOf }
}
