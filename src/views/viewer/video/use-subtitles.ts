/*
 * Turns the id of the wanted subtitle track into a URL with its language, and records on the
 * video's showing which track is really on. One watcher does both, and each change of the id makes
 * an answer that is still under way worthless.
 */
import { shallowRef, watch } from 'vue'
import type { PartTrack } from '@/media/tracks/track-options'
import type { PageVideoShowing, ViewerInputs } from '../types'

interface SubtitlesDeps {
  showing: PageVideoShowing
  wanted: () => PartTrack | undefined
  resolveSubtitles: ViewerInputs['resolveSubtitles']
}

/** Prepares the subtitles that the user wants for a video on the page. */
export function useSubtitles({ showing, wanted, resolveSubtitles }: SubtitlesDeps) {
  const subtitles = shallowRef<{ url: string; lang: string | undefined }>()
  watch(
    () => wanted()?.id,
    async (id, _, onCleanup) => {
      let isCurrent = true
      onCleanup(() => (isCurrent = false))
      // Read before the await, so that the language belongs to the id being resolved and not to a
      // later choice.
      const lang = wanted()?.lang
      const url = id && (await resolveSubtitles?.(id).catch(logFailure))
      if (!isCurrent) return
      subtitles.value = url ? { url, lang } : undefined
      showing.parts.subtitle = url ? id : undefined
    },
    { immediate: true },
  )
  return subtitles
}

const logFailure = (error: unknown): void =>
  console.warn('[Субтитры] дорожка не подготовлена: кино идёт без текста', error)
