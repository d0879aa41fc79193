import type { Ref } from 'vue'
import type { ShellVideoState } from '@/media/shell/shell-video-state'
import type { MediaTrackKind } from '@/media/shell/types'
import type { FramePipeline } from '@/media/video/frames/frame-pipeline'
import type { InfoBlock } from '@/protocol/types'
import type { TrackSelection } from './tracks/types'
import type { ViewerZoom } from './zoom/use-zoom'

export interface ViewerItem {
  fileId: string
  /** For audio, its artist and title if it has them. */
  fileName: string
  fileSize: number
  mime: string
  info?: InfoBlock[]
  /** Absent for a picture. */
  kind?: 'video' | 'audio' | 'other'
  /** Set for a picture or PDF whose bytes were borrowed before the viewer opened. */
  url?: string
  /** That picture, if it is decoded already. */
  image?: HTMLImageElement
  /** The URL of the thumbnail. */
  poster?: string
  posterFileId?: string
  duration?: number
}

/** Why a video cannot be played. The text for the user is "lightbox.cannot_play." and this reason. */
export type VideoRefusal =
  | 'not-video'
  | 'container-not-supported'
  | 'bytes-not-addressable'
  | 'shell-refused'

/** The props of `ImageLightbox`. */
export interface ViewerInputs {
  isOpen: boolean
  /** The chat that the files belong to. */
  chatId: string
  /** The files to page through. They can be replaced while the viewer is open. */
  images: readonly ViewerItem[]
  startIndex?: number | undefined
  /**
   * Borrows a URL of a file's bytes, until `releaseUrl` or the viewer's end. Mode "address" asks for
   * one that another program can open too. Each call needs its own release. Throws if the download
   * fails.
   */
  resolveUrl?: ((fileId: string, mode?: 'address') => Promise<string | undefined>) | undefined
  releaseUrl?: ((fileId: string) => void) | undefined
  /** Whether paging to a video or audio file starts it. */
  autoplayOnNavigate?: boolean
  /** Returns the seconds at which a file goes on. */
  loadPosition?: ((fileId: string) => Promise<number | undefined>) | undefined
  savePosition?: ((fileId: string, seconds: number, duration: number) => void) | undefined
  /** Returns the URL of a subtitle file, converted to WebVTT. */
  resolveSubtitles?: ((fileId: string) => Promise<string | undefined>) | undefined
  /** The percentages of the files that are still arriving. */
  progress?: ReadonlyMap<string, number> | undefined
}

// A type, because an interface has no index signature, which `defineEmits` needs.
export type ViewerEvents = {
  close: []
  /** The viewer has faded out. */
  closed: []
  /** The first item has its picture, or needs none. Raised once. */
  ready: []
  viewed: [fileId: string]
  download: [fileId: string]
  share: [fileId: string]
  'cannot-play': [reason: VideoRefusal]
  /** The video that was to start could not be downloaded. */
  'fetch-failed': [error: unknown]
}

/** One of the at most three items that are drawn: the current one and its neighbours. */
export interface ViewerSlide {
  item: ViewerItem
  /** The place beside the current item, which has 0. */
  offset: -1 | 0 | 1
  /** The URL of the picture, poster or cover. Undefined until it is borrowed, or without one. */
  url: string | undefined
}

/** What the viewer shares with its players, slides and bars. */
export interface ViewerContext {
  readonly inputs: Readonly<ViewerInputs>
  readonly current: Readonly<Ref<ViewerItem | undefined>>
  /** Whether the viewer is open and shows this file. Check it after each wait. */
  isShowing(fileId: string): boolean
  emit<Name extends keyof ViewerEvents>(name: Name, ...payload: ViewerEvents[Name]): void
  /** The area below the bars in which the slides lie. */
  readonly content: Readonly<Ref<HTMLElement | null>>
  readonly zoom: ViewerZoom
  hasNeighbour(step: -1 | 1): boolean
  /** Shows the next or the previous item, if there is one. */
  goBy(step: -1 | 1): void
  /** Whether the click only ended a drag of the picture. The answer is given once. */
  takeDragClick(): boolean
}

/** One showing of a video on the page. Its element keeps the state up to date. */
export interface PageVideoShowing {
  readonly fileId: string
  readonly url: string
  /** The seconds at which the video goes on. */
  readonly startAt: number
  /** The seconds at which its bytes were lost, if they had to be borrowed again. */
  readonly retriedAt: number | undefined
  isPaused: boolean
  /** In seconds, once the element knows it. */
  duration: number | undefined
  /** The ids of the subtitle and the sound file that play with it. */
  readonly parts: Partial<Record<MediaTrackKind, string | undefined>>
}

/** One showing of a video in the shell's native player. */
export interface ShellVideoShowing {
  readonly fileId: string
  readonly state: Readonly<Ref<ShellVideoState>>
  readonly speed: Readonly<Ref<number>>
  readonly tracks: TrackSelection
  /** Draws the pictures, if the shell hands them to the page. */
  readonly frames: FramePipeline | undefined
  /** Whether the shell draws behind the page. The phone's picture comes only with the first frame. */
  readonly isBehindPage: Readonly<Ref<boolean>>
  /** The share of the file that has arrived, or undefined if it is complete. */
  readonly loaded: number | undefined
  toggle(): void
  /** The target shows at once, although the shell takes a while to get there. */
  seek(ms: number): void
  setSpeed(rate: number): Promise<void>
}

/** The video of the current item, as the rest of the viewer sees it. */
export interface ViewerVideo {
  /** Undefined while the poster is shown. */
  readonly shownIn: 'page' | 'shell' | undefined
  readonly isPaused: boolean
  /** A video that nobody pressed is about to start. */
  readonly isAutoStarting: boolean
  /** The start takes so long that it needs a spinner. */
  readonly isStartSlow: boolean
  readonly onPage: PageVideoShowing | undefined
  readonly inShell: ShellVideoShowing | undefined
  /** In seconds, once the player knows it. */
  readonly duration: number | undefined
  /** The shell draws the video behind the page, so that the viewer must be transparent. */
  readonly isBehindPage: boolean
  start(isAutoplay?: boolean): void
  /** Borrows the URL of the video on the page anew, and plays on from there. Stops a paused one. */
  startAgain(atSeconds: number): void
  stop(): void
}
