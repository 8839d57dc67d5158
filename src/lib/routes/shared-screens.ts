/**
 * What people share with those who may have no account opens before it is known who is signed in. A link may open more, but
 * those pages ask only once: for the seat at a premiere, for instance, or the words that somebody has begun to write.
 */
export const SHARED_SCREENS: readonly string[] = (
  'share-page premiere-live-share h5-accept app-download cast-accept user-profile drama-detail ' +
  'premiere-drama-detail launch-watch-reserve-h5 support-h5 conference-premiere-poster'
).split(' ')
