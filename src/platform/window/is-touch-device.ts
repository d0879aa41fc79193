/** Whether the main pointer is a finger. Focusing a field then opens an on-screen keyboard. */
export const isTouchDevice = (): boolean => matchMedia('(pointer: coarse)').matches
