import { onScopeDispose, watch } from 'vue'

/** Shows a count in front of the window's title until the current scope ends. */
export function followTitleCount(
  count: () => number,
  page: Pick<Document, 'title'> = document,
): void {
  const base = page.title
  watch(
    count,
    (now) => {
      page.title = now > 0 ? `(${now}) ${base}` : base
    },
    { immediate: true },
  )
  onScopeDispose(() => void (page.title = base))
}
