import { computed, onScopeDispose, shallowRef } from 'vue'
import { currentNodeGate } from '@/client/node/current-node'

/** What the local node still needs from the user before it can serve the page. */
export function useNodeGateNeeds() {
  const gate = currentNodeGate()
  const read = () => (gate ? { state: gate.state(), hasProfile: gate.hasProfile() } : undefined)
  const facts = shallowRef(read())
  if (gate) onScopeDispose(gate.onChange(() => (facts.value = read())))

  /** The node is empty, so its first lock password is chosen together with the first identity. */
  const needsLockPassword = computed(() => facts.value?.state.kind === 'uninitialized')
  const profileMissing = computed(() => facts.value?.hasProfile === false)
  return {
    /** Undefined without a node. */
    state: computed(() => facts.value?.state),
    needsLockPassword,
    profileMissing,
    /** Without an identity, the node cannot read an invite. */
    noOneToDescribe: computed(() => needsLockPassword.value || profileMissing.value),
  }
}
