import { useDebounceFn } from '@vueuse/core'
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { translate } from '@/locales'
import { useThemeStore } from '@/stores/theme'
import { allTokens, BUILT_IN_THEMES } from '@/themes/built-in-themes'
import { drawableBackground } from '@/themes/patterns'
import { draftOf, type ThemeDraft, themeOfDraft } from '@/themes/theme-draft'
import { faultsText, type ThemeFault, validateTheme } from '@/themes/theme-file'
import { themeService } from '@/themes/theme-service'
import { type ThemeVariables, themeCssVariables } from '@/themes/theme-variables'
import { showOutcome } from '@/shell/dialogs/toast'

const SAVE_DELAY_MS = 300

/**
 * Holds the theme that is edited, and stores each valid state of it soon after a change. Once
 * `themeKey` becomes undefined, the last state is stored and shared with the account's devices. A new
 * theme that was left as it was is deleted instead.
 */
export function useThemeDraft(themeKey: () => string | undefined, onMissing: () => void) {
  const themes = useThemeStore()
  const draft = shallowRef<ThemeDraft>(draftOf(BUILT_IN_THEMES.dark))
  /** The key of the theme that `draft` holds. */
  const loadedKey = shallowRef<string>()
  /** Whether the theme had no name yet when it was opened. */
  const isNew = shallowRef(false)
  const saving = shallowRef<'saved' | 'saving' | 'failed'>('saved')
  let savedState = ''
  /** The hash of the theme as this draft has stored it last. */
  let savedHash: string | undefined

  const theme = computed(() => themeOfDraft(draft.value))
  // A name may be missing while the theme is edited, but not in a theme's file.
  const checked = computed(() =>
    validateTheme({ ...theme.value, name: theme.value.name || 'draft' }),
  )

  async function load(key: string): Promise<void> {
    const stored = await themeService.getTheme(key).catch(() => undefined)
    if (key !== themeKey()) return
    if (!stored) {
      console.error('[ThemeEditor] Нет темы', key)
      onMissing()
      return
    }
    // Something was changed here while the theme was read again.
    if (loadedKey.value === key && JSON.stringify(theme.value) !== savedState) return
    isNew.value = !stored.name
    draft.value = draftOf(stored)
    savedState = JSON.stringify(theme.value)
    savedHash = undefined
    saving.value = 'saved'
    loadedKey.value = key
  }

  async function save(): Promise<void> {
    const state = JSON.stringify(theme.value)
    const key = loadedKey.value
    if (!key || !checked.value.ok) return
    if (state === savedState) return void (saving.value = 'saved')
    saving.value = 'saving'
    try {
      const saved = await themes.saveTheme(key, theme.value)
      if (saved.ok) [savedState, savedHash] = [state, saved.hash]
      else console.warn('[ThemeEditor] Автосохранение отклонено:', faultsText(saved.errors))
    } catch (error) {
      console.error('[ThemeEditor]', error)
      showOutcome('danger', translate('settings.save_failed'))
    } finally {
      saving.value = state === savedState ? 'saved' : 'failed'
    }
  }

  async function saveAndPin(): Promise<void> {
    const key = loadedKey.value
    if (!key) return
    await save()
    try {
      if (await themeService.dropUntouched(key)) return
      await themes.pinTheme(key)
    } catch (error) {
      console.error('[ThemeEditor] Не удалось закрепить тему в Sync:', error)
      showOutcome('danger', translate('theme.editor.pin_failed'))
    }
  }

  async function apply(): Promise<void> {
    const key = loadedKey.value
    if (!key || !checked.value.ok) return
    await save()
    await themes.setTheme(key)
    await saveAndPin()
  }

  watch(theme, useDebounceFn(save, SAVE_DELAY_MS))
  // Another tab may edit the same theme. The next change made here must not undo that.
  watch(
    () => themes.infoOf(themeKey() ?? '')?.hash,
    (hash) => {
      const isStored = JSON.stringify(theme.value) === savedState
      if (loadedKey.value && hash && hash !== savedHash && isStored) void load(loadedKey.value)
    },
  )
  watch(
    themeKey,
    (key) => {
      if (loadedKey.value) void saveAndPin()
      loadedKey.value = undefined
      if (key) void load(key)
    },
    { immediate: true },
  )
  onScopeDispose(() => void saveAndPin())

  return {
    draft,
    loadedKey,
    isNew,
    /** A draft with a fault is not stored either. */
    saveState: computed(() => (checked.value.ok ? saving.value : 'failed')),
    error: computed(() => (checked.value.ok ? undefined : wordsOf(checked.value.errors[0]!))),
    preview: usePreviewVariables(checked),
    apply,
  }
}

/** Says why the draft can be neither stored nor applied. */
const wordsOf = ({ code, token }: ThemeFault): string =>
  translate(`theme.fault.${code}`, { ground: token && translate(`theme.token.${token}`) })

type Checked = ReturnType<typeof validateTheme>

/** Returns the variables of the draft, which change at most once a frame. */
function usePreviewVariables(checked: { readonly value: Checked }) {
  const variables = shallowRef<ThemeVariables>({})
  let frame = 0

  async function draw(): Promise<void> {
    frame = 0
    const drawn = checked.value
    const theme = drawn.ok ? drawn.theme : undefined
    const background = await drawableBackground(theme?.background)
    if (drawn === checked.value)
      variables.value = theme ? themeCssVariables(allTokens(theme), background) : {}
  }

  watch(checked, () => (frame ||= requestAnimationFrame(() => void draw())), { immediate: true })
  onScopeDispose(() => cancelAnimationFrame(frame))
  return variables
}
