import { type Component, computed, shallowReactive, shallowRef, watch } from 'vue'
import type { SectionRow } from './sections'

/** The pages whose code has loaded. A failed load is not cached. */
const pages = shallowReactive(new Map<SectionRow, Component>())

/** Loads the page of a settings section when that section is first shown. */
export function useSectionPage(section: () => SectionRow) {
  const failed = shallowRef<SectionRow>()

  async function load(row: SectionRow): Promise<boolean> {
    failed.value = undefined
    try {
      if (!pages.has(row)) pages.set(row, (await row.load()).default)
      return true
    } catch (error) {
      console.warn(`[Settings] The page of the section "${row.id}" did not load:`, error)
      if (row === section()) failed.value = row
      return false
    }
  }
  watch(section, load, { immediate: true })

  return {
    page: computed(() => pages.get(section())),
    hasFailed: computed(() => failed.value === section()),
    async retry(): Promise<void> {
      // A browser may remember a failed import until the page is reloaded. A reload while offline
      // would replace the app with the browser's error page.
      if (!(await load(section())) && navigator.onLine) location.reload()
    },
  }
}
