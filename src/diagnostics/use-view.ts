import { onScopeDispose, type ShallowRef, shallowRef } from 'vue'
import type { ViewValues } from '@/client/contract/types'
import { useChatStore } from '@/stores/chat'

/**
 * Watches a contract view for as long as the calling component lives. If the view is unavailable,
 * `warning` is logged and the value stays undefined.
 */
export function useView<Name extends 'connection' | 'diagnostics'>(
  view: Name,
  warning: string,
): Readonly<ShallowRef<ViewValues[Name] | undefined>> {
  const latest = shallowRef<ViewValues[Name]>()
  try {
    onScopeDispose(useChatStore().facade.watch(view, {}, (value) => (latest.value = value)))
  } catch (error) {
    console.warn(warning, error)
  }
  return latest
}
