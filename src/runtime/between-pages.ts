import { holdSwipeUnderLayers } from '@/platform/layer-swipe'
import { followFocus } from '@/platform/page-focus'

/** What nobody needs before they have gone somewhere. */
followFocus()
if (__PHONE__) holdSwipeUnderLayers()
