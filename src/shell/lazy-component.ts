import {
  type AsyncComponentLoader,
  type Component,
  defineAsyncComponent,
  defineComponent,
  h,
  onMounted,
  onUpdated,
  shallowRef,
} from 'vue'
import { logError } from '@/base/errors'
import { isServerReachable, loadAhead, untilServerReachable } from './stale-chunks'

/**
 * Like `defineAsyncComponent`, but a component that was asked for during an outage appears once the
 * server can be reached again. For what a press opens, use `lazyDialog`.
 */
export const lazyComponent = <Loaded extends Component>(
  load: AsyncComponentLoader<Loaded>,
  options: { loadingComponent?: Component } = {},
): Loaded => defineAsyncComponent<Loaded>({ ...options, loader: () => loadAfterOutage(load) })

/**
 * A dialog or menu that is loaded on demand. If its code does not load, it closes at once, so that it
 * does not open by surprise after the outage. The next press tries again.
 */
export function lazyDialog<Loaded extends Component>(
  load: () => Promise<{ default: Loaded }>,
): Loaded {
  const loaded = shallowRef<Loaded>()
  const dialog = defineComponent({
    inheritAttrs: false,
    setup(_, { attrs, slots }) {
      let isLoading = false
      async function loadIfOpen(): Promise<void> {
        if (loaded.value || isLoading || attrs['is-open'] === false) return
        isLoading = true
        try {
          loaded.value = (await load()).default
        } catch (error) {
          logError('[lazyDialog] Not loaded:')(error)
          const close = attrs.onClose ?? attrs.onDismiss ?? attrs.onCancel
          if (typeof close === 'function') close()
        } finally {
          isLoading = false
        }
      }
      onMounted(loadIfOpen)
      onUpdated(loadIfOpen)
      return () => loaded.value && h(loaded.value, attrs, slots)
    },
  })
  // It takes the same props, slots and listeners.
  return dialog as Component as Loaded
}

/** Whether some code cannot be loaded until the server is reached again. */
export const isWaitingForServer = shallowRef(false)

/** Loads code. During an outage, this waits until the server can be reached. */
export async function loadAfterOutage<Module>(load: () => Promise<Module>): Promise<Module> {
  for (;;) {
    // An outage can end between the failure and the check below.
    const wasOnline = navigator.onLine
    try {
      return await load()
    } catch (error) {
      // With the server there, the code is missing, and another attempt would fail too.
      if (wasOnline && (await isServerReachable())) throw error
      isWaitingForServer.value = true
      await untilServerReachable()
      isWaitingForServer.value = false
    }
  }
}

/** Like `loadAhead`. During an outage, this waits until the server can be reached. */
export const preload = (...loads: (() => Promise<unknown>)[]): Promise<void> =>
  loadAfterOutage(() => loadAhead(...loads))
