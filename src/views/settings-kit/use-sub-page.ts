import { computed } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { returnTo } from '@/shell/navigation'

/**
 * Keeps the open sub-page of a settings section in the query keys "part" and "arg", so that Back,
 * Forward and a reload open and close it.
 */
export function useSubPage<Part extends string>() {
  const route = useRoute()
  const router = useRouter()
  const textOf = (key: string) =>
    computed(() => {
      const value = route.query[key]
      return typeof value === 'string' ? value : undefined
    })
  const part = textOf('part')
  let closedRoute: unknown

  function addressOf(shown: { part?: Part; arg?: string }) {
    const { part: _part, arg: _arg, ...others } = route.query
    return { query: { ...others, ...shown } }
  }

  return {
    part,
    arg: textOf('arg'),
    open: (opened: Part, arg?: string) =>
      router.push(addressOf({ part: opened, ...(arg && { arg }) })),
    /** Opens a sub-page in place of the open one. Closing it then leads to the section. */
    replace: (opened: Part) => router.replace(addressOf({ part: opened })),
    /** Closes the sub-page, which uncovers the section or the given sub-page. */
    async close(uncovered?: Part): Promise<void> {
      // Going back takes a moment, in which a double press must not go back twice.
      if (part.value === undefined || closedRoute === router.currentRoute.value) return
      closedRoute = router.currentRoute.value
      await returnTo(addressOf(uncovered ? { part: uncovered } : {}))
    },
  }
}
