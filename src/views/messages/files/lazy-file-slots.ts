import { defineAsyncComponent } from 'vue'

export const loadFileSlots = () => import('./FileSlots.vue')

/** The files of a message. Their components load with the first message that has any. */
export const FileSlots = defineAsyncComponent(loadFileSlots)
