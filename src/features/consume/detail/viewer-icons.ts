/**
 * Builds the paths of the detail viewer's SVG icons on one folder constant, so a moved folder
 * means one edit.
 */
const VIEWER = '/static/detail-ui/viewer'

export const DETAIL_BACK_ICON = `${VIEWER}/back.svg`
export const DETAIL_SHARE_ICON = `${VIEWER}/share.svg`
export const DETAIL_CHEVRON_ICON = `${VIEWER}/chevron.svg`
export const DETAIL_PLAY_ICON = `${VIEWER}/play.svg`
export const DETAIL_RATING_STARS_ICON = `${VIEWER}/rating-stars.svg`
