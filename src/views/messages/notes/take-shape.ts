import { translate } from '@/locales'
import { caughtWords } from '@/locales/refusal-words'
import { useConfirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import { changeSettings } from '@/storage/settings/actions'
import { ownVideoNoteShapes } from './own-shapes'
import {
  addOwnVideoNoteShape,
  MAX_OWN_VIDEO_NOTE_SHAPES,
  type ShapeRefusal,
  type TakeableShape,
  type VideoNoteShape,
} from './shapes'

export type TakenShape =
  | { kind: 'added' | 'already'; name: string }
  | { kind: 'cancelled' }
  | { kind: 'refused'; reason: ShapeRefusal }

/**
 * Adds a received note's shape to the user's own. `askName` is called if the shape has no usable
 * name, with the reason why the last one was refused, and returns nothing if the user cancels. `own` is
 * called again after that, because another tab or device may have added a shape meanwhile.
 */
export async function takeVideoNoteShape(
  { name, path }: TakeableShape,
  own: () => readonly VideoNoteShape[],
  askName: (refusal?: ShapeRefusal) => Promise<string | null | undefined>,
  store: (list: VideoNoteShape[]) => unknown,
): Promise<TakenShape> {
  const known = own().find((shape) => shape.path === path)
  if (known) return { kind: 'already', name: known.name }
  let refusal: ShapeRefusal | undefined
  for (let tried = name; ; tried = undefined) {
    tried ??= (await askName(refusal))?.trim()
    if (tried === undefined) return { kind: 'cancelled' }
    const added = addOwnVideoNoteShape(own(), { name: tried, path })
    if (added.ok) {
      await store(added.list)
      return { kind: 'added', name: tried }
    }
    if (added.reason === 'full' || added.reason === 'bad-path')
      return { kind: 'refused', reason: added.reason }
    refusal = added.reason
  }
}

export const shapeRefusalText = (reason: ShapeRefusal): string =>
  translate(`settings.video_note.own.refusal.${reason}`, { max: MAX_OWN_VIDEO_NOTE_SHAPES })

/** Returns the action behind "Add shape to mine" in a message's menu. */
export function useTakeVideoNoteShape() {
  const { prompt } = useConfirmDialog()

  async function take(shape: TakeableShape): Promise<TakenShape | undefined> {
    const askName = (refusal?: ShapeRefusal) =>
      prompt(translate('video_note.take_shape.name_title'), {
        message: refusal
          ? shapeRefusalText(refusal)
          : translate('settings.video_note.own.name_hint'),
        defaultValue: shape.name ?? '',
      })
    const store = (videoNoteShapes: VideoNoteShape[]) => changeSettings({ videoNoteShapes })
    try {
      const taken = await takeVideoNoteShape(shape, ownVideoNoteShapes, askName, store)
      if (taken.kind === 'refused') showOutcome('danger', shapeRefusalText(taken.reason))
      else if (taken.kind !== 'cancelled')
        showOutcome(
          'success',
          translate(`video_note.take_shape.${taken.kind}`, { name: taken.name }),
        )
      return taken
    } catch (error) {
      const message = caughtWords(error, translate, 'settings.save_failed')
      showOutcome('danger', message)
      return undefined
    }
  }
  return { take }
}
