import { shallowRef } from 'vue'

/** Whether the account is known to have devices besides this one. */
export const hasOtherDevices = shallowRef(false)
