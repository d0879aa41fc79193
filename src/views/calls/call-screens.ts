// Loaded together, so that a first call shows at once either in its chat or above the page.
export { default as CallOverlay } from './overlay/CallOverlay.vue'
export { default as CallPanelHost } from './panel/CallPanelHost.vue'
export { default as CallStage } from './stage/CallStage.vue'
