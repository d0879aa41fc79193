import { defineStore } from 'pinia'
import { computed } from 'vue'
import { currentIdentity, localUser, ownIdentities } from '@/account/current'
import {
  createAvatar,
  initialize,
  isInitialized,
  loadAvatars,
  validateAvatarName,
} from '@/account/identities'
import { adoptSettings, reloadUser, updateActivity } from '@/account/owner'
import { bindAvatarToChat, getAvatarForChat, switchToAvatar } from '@/account/speakers'

/** The device's owner and the identities that they speak with. */
export const useAvatarStore = defineStore('avatar', () => ({
  localUser: computed(localUser),
  avatars: computed(ownIdentities),
  currentAvatar: computed(currentIdentity),
  hasAvatars: computed(() => ownIdentities().length > 0),
  /** Until then nobody knows whether there is an identity. */
  isInitialized: computed(isInitialized),

  initialize,
  loadAvatars,
  createAvatar,
  validateAvatarName,
  switchToAvatar,
  getAvatarForChat,
  bindAvatarToChat,
  adoptSettings,
  reloadUser,
  updateActivity,
}))
