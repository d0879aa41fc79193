import { readonly, ref } from 'vue'

// What the native shell can do with a saved file. All are false in a browser.

const canOpen = ref(false)
const canReveal = ref(false)
const canInstall = ref(false)

/** Whether a file can be opened in another app. */
export const canOpenFilesOutward = readonly(canOpen)
/** Whether a file can be shown in its folder. */
export const canRevealFiles = readonly(canReveal)
/** Whether an Android package can be installed. */
export const canInstallPackages = readonly(canInstall)

export const setCanOpenFilesOutward = (can: boolean): void => void (canOpen.value = can)
export const setCanRevealFiles = (can: boolean): void => void (canReveal.value = can)
export const setCanInstallPackages = (can: boolean): void => void (canInstall.value = can)
