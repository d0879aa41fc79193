// Loaded together, so that a first call shows at once either in its chat or above the page.
export { default as CallOverlay } from './CallOverlay.vue'
export { default as CallPanelHost } from './CallPanelHost.vue'
export { default as CallStage } from './CallStage.vue'
