import { readonly, shallowRef } from 'vue'
import type { NavEvent, NavLocation, NavTransition } from './rules'

const current = shallowRef<NavLocation>({ screen: { kind: 'list' }, extra: {}, hash: '' })

/** What the address says; screens read it here. */
export const useNavigation = () => ({ current: readonly(current) })

export async function navigate(_event: NavEvent): Promise<NavTransition> {
  return { located: current.value, history: 'none', recheck: false, openList: false, exit: false }
}
