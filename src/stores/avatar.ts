import { defineStore } from 'pinia'
import { computed } from 'vue'
import { currentIdentity, localUser, ownIdentities } from '@/account/current-user'
import {
  createAvatar,
  initialize,
  isInitialized,
  loadAvatars,
  validateAvatarName,
} from '@/account/identities'
import { adoptSettings, reloadUser, updateActivity } from '@/account/device-owner'
import { bindAvatarToChat, getAvatarForChat, switchToAvatar } from '@/account/chat-avatars'

/** The local user and their identities (avatars). */
export const useAvatarStore = defineStore('avatar', () => ({
  localUser: computed(localUser),
  avatars: computed(ownIdentities),
  currentAvatar: computed(currentIdentity),
  hasAvatars: computed(() => ownIdentities().length > 0),
  /** Until this is true, it is unknown whether an identity exists. */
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
