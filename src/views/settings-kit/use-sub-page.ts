import { computed } from 'vue'
import { useRoute, useRouter } from 'vue-router'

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

  async function push(query: { part?: Part; arg?: string }): Promise<void> {
    const { part: _part, arg: _arg, ...others } = route.query
    await router.push({ query: { ...others, ...query } })
  }

  return {
    part,
    arg: textOf('arg'),
    open: (opened: Part, arg?: string) => push({ part: opened, ...(arg && { arg }) }),
    async close(): Promise<void> {
      if (part.value !== undefined) await push({})
    },
  }
}
