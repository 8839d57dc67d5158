import { shallowReactive } from 'vue'

/** People who have closed the banner about points. They see it again after the app's next start. */
export const dismissedPointsBannerUsers = shallowReactive(new Set<string>())
