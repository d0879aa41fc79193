import { useEventListener } from '@vueuse/core'
import { computed, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import { translate } from '@/locales'
import { showOutcome } from '@/shell/dialogs/toast'
import { preload } from '@/shell/lazy-component'
import { calls } from '@/stores/calls'
import { useChatStore } from '@/stores/chat'
import { isMemberOf } from '@/stores/chat/open-chat-row'
import { mayPostIn } from '@/stores/chat/use-own-standing'
import { useNodeGateNeeds } from '@/stores/node/use-node-gate-needs'
import type { MessageInputProps } from '../../component-types'
import { chosenVideoNoteShape } from '../../notes/own-shapes'
import {
  currentRecording,
  type Recording,
  recordingShownIn,
  type RecordingTarget,
  unsentRecordings,
} from './current-recording'
import {
  beginPress,
  type Press,
  type PressEffect,
  type PressEvent,
  type RecordMode,
  stepPress,
  TAP_MS,
} from './press'
import { voiceRecordingSupported } from './capture/support'
import { useStrayPress } from './use-stray-press'

interface RecorderDeps {
  props: Pick<MessageInputProps, 'recordMode'>
  chat: Readonly<Ref<string>>
  /** Shows the hold notice and returns true if sending is on hold. */
  stopIfHeld: () => boolean
  onModeChange: (mode: RecordMode) => void
  /** Called before a recording is sent to a chat. */
  onSend: (chatId: string) => void
  reportError: (text: string) => void
  /** Called when a recording has left the composer. */
  onEnd: () => void
}

/** For browsers without `requestIdleCallback`. */
const FALLBACK_IDLE_MS = 2000

const loadRecorder = () => import('./recording')

/** Turns presses on the record button into recordings of the composer's chat. */
export function useRecorder(deps: RecorderDeps) {
  const { props, chat } = deps
  const store = useChatStore()
  const mode = shallowRef<RecordMode>('voice')
  watch(
    () => props.recordMode,
    (chosen = 'voice') => (mode.value = chosen),
    { immediate: true },
  )
  const isPressed = shallowRef(false)
  /** How far the finger has moved sideways, in pixels. */
  const dragX = shallowRef(0)
  let endPress: (() => void) | undefined
  let isGone = false
  const isStrayPress = useStrayPress()

  preloadWhenIdle()
  const shown = computed(() => recordingShownIn(chat.value))
  watch([shown, chat], ([recording, here], [before, there]) => {
    if (recording || here !== there) return
    deps.onEnd()
    if (!before || !unsentRecordings.includes(before)) return
    const { title } = before.target.chat
    showOutcome('warning', translate('chat_view.recording_kept', { chat: title }))
  })
  // It would go on recording what the user says in the call.
  watch(
    () => calls().overview().active !== null,
    (isInCall) => isInCall && currentRecording.value?.stop(),
  )
  // Nothing on the lock screen of a local node shows that the microphone is on.
  const { state: nodeState } = useNodeGateNeeds()
  watch(
    () => nodeState.value?.kind === 'locked' || nodeState.value?.kind === 'sealed',
    (isLocked) => isLocked && keepForLater(),
  )
  // On a phone the chat list covers the composer, so nothing would show that the microphone is on.
  useEventListener(document, 'ionWillOpen', () => void currentRecording.value?.stop())
  onScopeDispose(() => {
    isGone = true
    // The user may only be looking something up.
    keepForLater()
  })

  /** The composer, or the next one, then offers what was recorded so far. */
  function keepForLater(): void {
    endPress?.()
    void currentRecording.value?.stop()
  }

  function target(): RecordingTarget | undefined {
    if (!chat.value || deps.stopIfHeld()) return undefined
    const { id = chat.value, title = '' } = store.allChats.find(({ id }) => id === chat.value) ?? {}
    return {
      chat: { id, title },
      shape: chosenVideoNoteShape(),
      onSend: () => deps.onSend(id),
      reportError: deps.reportError,
      isReadOnly() {
        const row = store.rowOf(id)
        return row !== undefined && isMemberOf(row) && !mayPostIn(row)
      },
    }
  }

  function switchMode(): void {
    mode.value = mode.value === 'voice' ? 'note' : 'voice'
    deps.onModeChange(mode.value)
  }

  /** Returns undefined if the composer has gone meanwhile, or if the recorder does not load. */
  async function createRecording(kind: RecordMode, destination: RecordingTarget) {
    try {
      const { ComposerRecording } = await loadRecorder()
      return isGone ? undefined : new ComposerRecording(kind, destination)
    } catch (error) {
      console.error('[MessageInput] запись не началась', error)
      const key = kind === 'voice' ? 'chat.input.error_mic_denied' : 'video_note.failed'
      destination.reportError(translate(key))
      return undefined
    }
  }

  function press(down: PointerEvent): void {
    if (!down.isPrimary || down.button !== 0 || isPressed.value) return
    const destination = target()
    if (!destination) return
    // Otherwise a mouse that is released outside the window would go unnoticed.
    if (down.currentTarget instanceof Element) down.currentTarget.setPointerCapture(down.pointerId)

    let recording: Recording | undefined
    let state: Press
    let heldMs = 0
    const pointer = new AbortController()
    const letGo = (): void => {
      clearTimeout(holding)
      pointer.abort()
      isPressed.value = false
      dragX.value = 0
    }
    const follow = ([next, effect]: ReturnType<typeof stepPress>): void => {
      state = next
      if (state.isOver || state.pointer !== 'down') letGo()
      if (effect) void ACTIONS[effect]()
    }
    const ACTIONS: Record<PressEffect, () => unknown> = {
      async start() {
        const begun = await createRecording(state.mode, destination)
        if (state.isOver) return
        recording = begun
        if (await begun?.start()) follow(stepPress(state, { type: 'started' }))
        else letGo()
      },
      lock: () => recording?.lock(),
      send: () => recording?.send(heldMs),
      cancel: () => recording?.cancel(),
      keep: () => (state.mode === 'voice' ? recording?.lock() : recording?.stop()),
      'switch-mode'() {
        recording?.cancel()
        switchMode()
      },
    }
    const listen = (name: 'pointermove' | 'pointerup' | 'pointercancel', step: Listener): void =>
      document.addEventListener(
        name,
        (event) => {
          if (event.pointerId === down.pointerId) follow(stepPress(state, step(event)))
        },
        { signal: pointer.signal },
      )

    isPressed.value = true
    endPress = letGo
    const holding = setTimeout(() => follow(stepPress(state, { type: 'held' })), TAP_MS)
    listen('pointermove', ({ clientX, clientY }) => {
      dragX.value = clientX - down.clientX
      return { type: 'moved', x: dragX.value, y: clientY - down.clientY }
    })
    listen('pointerup', (up) => {
      heldMs = up.timeStamp - down.timeStamp
      return { type: 'released', heldMs }
    })
    listen('pointercancel', () => ({ type: 'taken' }))
    follow(beginPress(mode.value, isStrayPress(down)))
  }

  /** Starts a recording that needs no finger, for keyboards and screen readers. */
  async function startLocked(): Promise<void> {
    const destination = target()
    if (!destination || isPressed.value) return
    const recording = await createRecording(mode.value, destination)
    recording?.lock()
    await recording?.start()
  }

  return {
    isSupported: voiceRecordingSupported(),
    recording: shown,
    /** Whether the recording cannot be sent for now, because the user may not write in its chat. */
    isHeldBack: computed(() => shown.value?.target.isReadOnly() === true),
    /** Whether a voice message in the making keeps the user from the composer's row. */
    isRowCovered: computed(() => {
      const recording = shown.value
      // The user can write while the browser asks whether the microphone may be used.
      if (recording?.mode !== 'voice' || recording.state.phase === 'starting') return false
      return recording.state.isLocked || recording.isWaiting()
    }),
    mode,
    isPressed,
    dragX,
    press,
    startLocked,
    switchMode,
  }
}

type Listener = (event: PointerEvent) => PressEvent

/** Also loads what sending needs, so that a first recording can be made and sent offline. */
const loadAll = () =>
  preload(
    loadRecorder,
    () => import('./RecordingOverlay.vue'),
    () => import('@/stores/chat/recording-sending'),
    () => import('@/files/describe/describe-media'),
  )

function preloadWhenIdle(): void {
  const load = () => void loadAll().catch(logError('[Recorder] Not preloaded:'))
  if ('requestIdleCallback' in globalThis) requestIdleCallback(load)
  else setTimeout(load, FALLBACK_IDLE_MS)
}
