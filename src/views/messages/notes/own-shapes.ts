import { localUser } from '@/account/current-user'
import { settingOrDefault } from '@/storage/settings/registry'
import { resolveVideoNoteShape, validOwnVideoNoteShapes, type VideoNoteShape } from './shapes'

/** Returns the shapes that the user has added. Reactive. */
export const ownVideoNoteShapes = (): VideoNoteShape[] =>
  validOwnVideoNoteShapes(localUser()?.settings?.['videoNoteShapes'])

/** Returns the shape with which the user records video notes. Reactive. */
export const chosenVideoNoteShape = (): VideoNoteShape =>
  resolveVideoNoteShape(
    settingOrDefault(localUser()?.settings, 'videoNoteShape'),
    ownVideoNoteShapes(),
  )
