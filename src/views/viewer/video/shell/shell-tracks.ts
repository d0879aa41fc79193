/*
 * Offers and switches the sound and subtitles of a video in the shell's player, drawing on the
 * tracks that the player lists and on files sent along with the video. Two refs hold the state:
 * the player's last listing and the record of attached files. A choice switches the player or
 * attaches a file and then goes through `reconcile`, which reads the player's tracks again, ties
 * attached files to the player's ids and, on the first listing, applies the remembered or
 * preferred track. `reset` empties this state for another showing, while `stop` also makes late
 * answers ineffective.
 */
import { shallowRef } from 'vue'
import { isHttpUrl } from '@/files/describe/playback-support'
import { translate } from '@/locales'
import {
  attachShellTrack,
  listShellTracks,
  pickShellAudioTrack,
  pickShellSubtitleTrack,
} from '@/media/shell/shell-operations'
import type { MediaTrackKind, ShellTrack, ShellTracks } from '@/media/shell/types'
import {
  emptyAttachedTracks,
  hasUnmappedAttached,
  isAttachedTrack,
  mapAttachedTracks,
  newlyMappedTracks,
  shellIdOfAttached,
  tracksForMenu,
  withAttachedTrack,
} from '@/media/tracks/attached-tracks'
import {
  rememberedTrackChoice,
  rememberTrackChoice,
  type TrackMemoryValue,
} from '@/media/tracks/track-memory'
import { initialTrackChoice, listMediaTracks, type TrackOption } from '@/media/tracks/track-options'
import { showOutcome } from '@/shell/dialogs/toast'
import { partsOf, preferLanguageOf, preferredLang } from '../../tracks/attached-parts'
import type { TrackSelection } from '../../tracks/types'
import type { ViewerInputs, ViewerItem } from '../../types'

const FAILURES = {
  audio: 'audio_track.switch_failed',
  subtitle: 'subtitles.switch_failed',
}

const switchTo = (kind: MediaTrackKind, id: number): Promise<boolean> =>
  kind === 'audio' ? pickShellAudioTrack(id) : pickShellSubtitleTrack(id)

/** Chooses among a video's own tracks and the files that were sent with it. */
export class ShellTrackSelection implements TrackSelection {
  readonly #listed = shallowRef<ShellTracks>()
  readonly #attached = shallowRef(emptyAttachedTracks())
  /** The sound that the player chose itself. */
  #ownAudio: ShellTrack | undefined
  /**
   * Set by `stop` and never cleared. Methods check it again after an await, because the showing
   * may have ended meanwhile.
   */
  #isOver = false

  constructor(
    private readonly item: ViewerItem,
    private readonly inputs: Pick<ViewerInputs, 'resolveUrl' | 'releaseUrl'>,
  ) {}

  /** Whether the player has not listed an attached file yet. */
  get isWaiting(): boolean {
    return hasUnmappedAttached(this.#attached.value)
  }

  /**
   * Until the player has listed its tracks, the menu is built from the sent files alone.
   */
  options(kind: MediaTrackKind): readonly TrackOption[] {
    const [parts, listed] = [partsOf(this.item, kind), this.#listed.value]
    return listed
      ? tracksForMenu(this.#attached.value, kind, parts, listed)
      : listMediaTracks(parts)
  }

  isChosen(_: MediaTrackKind, { selected }: TrackOption): boolean {
    return selected === true
  }

  isOn(kind: MediaTrackKind): boolean {
    // For sound, the track that the player chose itself does not count as "on". With own audio id
    // 1, a selected shell option "1" gives false and a selected "2" gives true. Subtitles count
    // whenever one is selected.
    const isOwn = ({ source, id }: TrackOption) =>
      source === 'shell' && id === String(this.#ownAudio?.id)
    return this.options(kind).some(
      (option) => option.selected === true && (kind === 'subtitle' || !isOwn(option)),
    )
  }

  async choose(kind: MediaTrackKind, option?: TrackOption): Promise<void> {
    if (option?.source === 'part') {
      // The wish is stored before the file is attached, so it stays even if attaching fails. A
      // track of the player's own is remembered below only once the switch has worked.
      preferLanguageOf(kind, option)
      this.#remember(kind, { source: 'part', id: option.id })
      await this.#attach(kind, option.id, true)
    } else if (option) {
      const { id, name } = option
      if (!(await this.#report(kind, switchTo(kind, Number(id))))) return
      this.#remember(kind, { source: 'shell', id, name })
      preferLanguageOf(kind, option)
      await this.reconcile()
    } else await this.#chooseNone(kind)
  }

  /** Reads the player's tracks, and turns on the files that it has attached since. */
  async reconcile(): Promise<void> {
    const listed = await listShellTracks()
    // Without a listing the previous one stays in place, and after `stop` nothing may be written
    // back.
    if (!listed || this.#isOver) return
    const before = this.#attached.value
    const after = mapAttachedTracks(before, listed)
    this.#attached.value = after
    this.#listed.value = listed
    // Files that have just received an id and are not selected yet. If a file becomes id 5 and the
    // listing already marks 5 as selected, no switch is sent.
    const pending = newlyMappedTracks(before, after).filter(
      ({ kind, shellId }) => !listed[kind].some(({ id, selected }) => id === shellId && selected),
    )
    for (const { kind, shellId } of pending)
      if (!(await switchTo(kind, shellId)))
        console.warn('[Кино] приложенная дорожка не включилась', kind, shellId)
    // `listed` was read before these switches, so its selection marks are out of date.
    if (pending.length) await this.#list()
    // What follows runs just for the first listing of a showing. Later calls must not override
    // what the user has picked since.
    if (before.baseline) return
    this.#ownAudio = listed.audio.find(({ selected }) => selected)
    // One kind after the other, because attaching a file calls `reconcile` again from inside this
    // loop.
    for (const kind of ['audio', 'subtitle'] as const) await this.#applyChoice(kind, listed)
  }

  /** The player has ended or failed, and has no tracks any more. */
  clearList(): void {
    this.#listed.value = undefined
  }

  /** Forgets everything about a showing, for the next one of the same video. */
  reset(): void {
    // The addresses lent for attached files have to be given back before the record that names
    // them is replaced.
    for (const { partId } of this.#attached.value.attached) this.inputs.releaseUrl?.(partId)
    this.#attached.value = emptyAttachedTracks()
    this.#ownAudio = undefined
    this.clearList()
  }

  stop(): void {
    this.#isOver = true
    this.reset()
  }

  async #list(): Promise<void> {
    const listed = await listShellTracks()
    if (!this.#isOver) this.#listed.value = listed
  }

  async #chooseNone(kind: MediaTrackKind): Promise<void> {
    preferLanguageOf(kind, undefined)
    if (kind === 'subtitle') {
      this.#remember(kind, 'off')
      if (!(await this.#report(kind, pickShellSubtitleTrack(null)))) return
    } else {
      // A video cannot go without sound here, so "none" means going back to the player's own
      // track. If that is unknown, nothing is switched or remembered.
      const own = this.#ownAudio
      if (!own || !(await this.#report(kind, pickShellAudioTrack(own.id)))) return
      this.#remember(kind, { source: 'shell', id: String(own.id), name: own.name })
    }
    await this.reconcile()
  }

  /** Takes the tracks that the user picked for this file before, or else the preferred language. */
  async #applyChoice(kind: MediaTrackKind, listed: ShellTracks): Promise<void> {
    // A choice made for this very file wins. The language preference is consulted just when there
    // is none.
    const choice =
      rememberedTrackChoice(this.item.fileId, kind, listed[kind]) ??
      initialTrackChoice(partsOf(this.item, kind), listed[kind], preferredLang(kind))
    if (choice.kind === 'attach') await this.#attach(kind, choice.partId, false)
    if (choice.kind !== 'off' && choice.kind !== 'pick') return
    const isDone = await (choice.kind === 'pick'
      ? switchTo(kind, choice.id)
      : pickShellSubtitleTrack(null))
    if (!isDone) console.warn('[Кино] запомненная дорожка не включилась', kind)
    await this.#list()
  }

  /**
   * Attaches a sent file or, if that was done before, switches to its track. `isReported` is true
   * for a user's choice and false for an automatic one, which fails without a message.
   */
  async #attach(kind: MediaTrackKind, partId: string, isReported: boolean): Promise<void> {
    const report = (isDone: Promise<boolean>) => (isReported ? this.#report(kind, isDone) : isDone)
    if (isAttachedTrack(this.#attached.value, partId)) {
      // An attached file may not have an id yet. Then there is nothing to switch to, and
      // `reconcile` turns it on once the player lists it.
      const shellId = shellIdOfAttached(this.#attached.value, partId)
      if (shellId !== undefined && (await report(switchTo(kind, shellId)))) await this.reconcile()
      return
    }
    const url = await this.inputs.resolveUrl?.(partId, 'address').catch((error: unknown) => {
      console.warn('[Кино] приложенная дорожка не получена', error)
    })
    // A missing address or one that is not HTTP counts as a refusal, so it is reported like a
    // failed switch.
    const isTaken = async () =>
      url !== undefined && isHttpUrl(url) && (await attachShellTrack(kind, url, true))
    // The end is checked on both sides of the await. The file is not in the record yet, so `reset`
    // would not release its address and it has to happen here.
    if (this.#isOver || !(await report(isTaken())) || this.#isOver) {
      if (url) this.inputs.releaseUrl?.(partId)
      return
    }
    // Recorded before reconciling, so that the new track in the listing can be matched to this
    // file.
    this.#attached.value = withAttachedTrack(this.#attached.value, kind, partId)
    await this.reconcile()
  }

  #remember(kind: MediaTrackKind, value: TrackMemoryValue): void {
    rememberTrackChoice(this.item.fileId, kind, value)
  }

  /** Tells the user if a switch was refused. The previous track goes on. */
  async #report(kind: MediaTrackKind, switching: Promise<boolean>): Promise<boolean> {
    const isDone = await switching
    if (!isDone && !this.#isOver) showOutcome('warning', translate(FAILURES[kind]))
    return isDone
  }
}
