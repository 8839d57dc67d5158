import { shallowReactive } from 'vue'

/** Whoever has closed the banner about points sees it again when the app was closed. */
export const dismissedPointsBannerUsers = shallowReactive(new Set<string>())
