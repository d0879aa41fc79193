// Imported from the core package, because everything that @ionic/vue exports is in the first load.
import { actionSheetController } from '@ionic/core/components'
import { defineCustomElement } from '@ionic/core/components/ion-action-sheet.js'
import { shallowRef } from 'vue'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { closeOnNavigation } from '@/shell/navigation/overlays'
import './pick-sheet.css'

defineCustomElement()

export interface PickItem {
  text: string
  selected?: boolean
  handler: () => unknown
}

export interface PickRequest {
  header: string
  items: readonly PickItem[]
}

type Pressed = Pick<Event, 'currentTarget' | 'target'>

/** The pressed element, in window pixels. */
export interface AnchorRect {
  x: number
  y: number
  width: number
  height: number
}

/** The menu beside a button. Undefined while it is closed. */
export type PickMenuState = { anchor: AnchorRect; request: PickRequest } | undefined

/** Narrower screens show a sheet at their lower edge instead. */
const PICK_MENU_MIN_WIDTH = 768

/** Lets the user pick one of a few values. Draw `state` with `PickMenuPopover`. */
export function usePickMenu(viewportWidth = () => innerWidth) {
  const { t } = useInterfaceLanguage()
  const state = shallowRef<PickMenuState>()
  const sheet = shallowRef<HTMLIonActionSheetElement>()

  function dismiss(): void {
    state.value = undefined
    void sheet.value?.dismiss()
  }
  closeOnNavigation(() => sheet.value !== undefined, dismiss)

  async function showSheet({ header, items }: PickRequest): Promise<void> {
    const made = await actionSheetController.create({
      header,
      cssClass: 'pick-sheet',
      buttons: [
        ...items.map(({ text, selected = false, handler }) => ({
          text,
          cssClass: selected ? 'action-sheet-selected' : '',
          handler: () => void handler(),
        })),
        { text: t('common.cancel'), role: 'cancel' },
      ],
    })
    sheet.value = made
    void made.onDidDismiss().then(() => {
      if (sheet.value === made) sheet.value = undefined
    })
    await made.present()
  }

  return {
    state,
    async present(event: Pressed, request: PickRequest): Promise<void> {
      const anchor = anchorOf(event)
      if (!request.items.length) return
      if (anchor && viewportWidth() >= PICK_MENU_MIN_WIDTH) state.value = { anchor, request }
      else await showSheet(request)
    },
    dismiss,
    choose({ handler }: PickItem): void {
      // The menu closes first, because the handler may open the next one.
      state.value = undefined
      handler()
    },
  }
}

export type PickMenu = ReturnType<typeof usePickMenu>

/** Returns undefined for an element without a size. */
function anchorOf({ currentTarget, target }: Pressed): AnchorRect | undefined {
  const element = currentTarget ?? target
  if (!(element instanceof Element)) return undefined
  const { x, y, width, height } = element.getBoundingClientRect()
  return width > 0 && height > 0 ? { x, y, width, height } : undefined
}
