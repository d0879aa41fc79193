import { type AsyncComponentLoader, type Component, defineAsyncComponent } from 'vue'
import { isServerReachable, untilServerReachable } from './stale-chunks'

/**
 * Like `defineAsyncComponent`, but a component that was asked for during an outage appears once the
 * server can be reached again. Otherwise its button would stay dead until the page is reloaded.
 */
export const lazyComponent = <Loaded extends Component>(
  load: AsyncComponentLoader<Loaded>,
): Loaded => defineAsyncComponent<Loaded>(() => loadAfterOutage(load))

/** Loads code. During an outage, this waits until the server can be reached. */
export async function loadAfterOutage<Module>(load: () => Promise<Module>): Promise<Module> {
  for (;;)
    try {
      return await load()
    } catch (error) {
      // With the server there, the code is missing, and another attempt would fail too.
      if (await isServerReachable()) throw error
      await untilServerReachable()
    }
}
