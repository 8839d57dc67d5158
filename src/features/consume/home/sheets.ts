/*
 * What a tap on the home page may open. An import names all the files that its part needs: here that costs the first page nothing.
 */
export const loadCommentsSheet = () => import('../comments/CommentsSheet.vue')
export const loadEpisodeSelectorSheet = () => import('../player/EpisodeSelectorSheet.vue')
export const loadHomeLoginSheet = () => import('./HomeLoginSheet.vue')
export const loadWorkSharing = () => import('../WorkSharing.vue')
export const loadMinorPinDialog = () => import('@/features/minor-mode/MinorPinDialog.vue')
/** Takes that dialog's PIN, and is there when it opens. */
export { manageMinorMode } from '@/features/minor-mode/minor-mode-management'
export const loadMinorViewingStop = () => import('@/features/minor-mode/MinorViewingStop.vue')
export const loadPromoSupport = () => import('@/features/wallet/promo-support/HomePromoSupport.vue')
