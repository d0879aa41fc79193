import type { FolderRecord } from './records'

type Settings = Record<string, unknown>
export type FoldersWriter = (id: string, folder: FolderRecord | null) => void
export type SettingsWriter = (changes: Settings) => void
/** The picture is base64, or an empty string if it was removed. */
export type AvatarImageWriter = (picture: string) => void

/** Passes changes to a writer. While there is none, keeps the last change for each key. */
class ChangeQueue<Change> {
  #writer: ((changes: Map<string, Change>) => void) | null = null
  #queued = new Map<string, Change>()

  publish(changes: Iterable<[string, Change]>): void {
    for (const [key, change] of changes) this.#queued.set(key, change)
    const queued = this.#queued
    if (!this.#writer || !queued.size) return
    this.#queued = new Map()
    this.#writer(queued)
  }

  bind(writer: ((changes: Map<string, Change>) => void) | null): void {
    this.#writer = writer
    this.publish([])
  }
}

/** Holds the changes that are made before `PersonalState` has loaded. */
export class ChangeQueues {
  readonly #folders = new ChangeQueue<FolderRecord | null>()
  readonly #settings = new ChangeQueue<unknown>()
  readonly #picture = new ChangeQueue<string>()

  /** Null means that the folder was deleted. */
  publishFolderChange: FoldersWriter = (id, folder) => {
    if (id) this.#folders.publish([[id, folder]])
  }
  publishSettingsChange: SettingsWriter = (changes) =>
    this.#settings.publish(Object.entries(changes))
  publishAvatarImage: AvatarImageWriter = (picture) => this.#picture.publish([['', picture]])

  bindFoldersWriter = (writer: FoldersWriter | null): void =>
    this.#folders.bind(writer && ((all) => all.forEach((folder, id) => writer(id, folder))))
  bindSettingsWriter = (writer: SettingsWriter | null): void =>
    this.#settings.bind(writer && ((all) => writer(Object.fromEntries(all))))
  setAvatarImageWriter = (writer: AvatarImageWriter | null): void =>
    this.#picture.bind(writer && ((all) => all.forEach((picture) => writer(picture))))
}

/** The page's queues. */
export const changeQueues = new ChangeQueues()
export const { publishFolderChange, publishSettingsChange, publishAvatarImage } = changeQueues
