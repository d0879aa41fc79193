import { shallowRef } from 'vue'

/** The chat whose call panel has its place on the screen. Its call needs no other announcement. */
export const panelChat = shallowRef<string>()
