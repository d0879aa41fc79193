// The components of an open chat. They load together, apart from the first load.

export { default as MessageInput } from '../../messages/composer/MessageInput.vue'
export { default as ChatDialogsHost } from './hosts/ChatDialogsHost.vue'
export { default as ChatPaneArea } from './panes/ChatPaneArea.vue'
