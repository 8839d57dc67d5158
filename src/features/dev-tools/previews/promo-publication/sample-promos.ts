/*
 * Provides list data for promo videos in the shape of the creations state, already loaded and
 * without errors. `videoOf` derives the dependent fields of a video from its review status and
 * from whether a final cut exists.
 */
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import type { PromoCreationsState } from '@/features/promo/creations/creations-state'

export const SAMPLE_TITLE = '宣发视频界面样例'
export const SAMPLE_COVER = '/static/mine-ui/default-cover.png'

/**
 * The final cut settles three fields at once: with it the video is ready, confirmed and has a
 * media id; without it none of these hold.
 */
function videoOf(reviewStatus: PromoVideoListItem['reviewStatus'], hasFinalCut = true): PromoVideoListItem {
  const isPublished = reviewStatus === 'published'
  // The flag is part of the id because `draft` occurs twice: `preview-draft-false` and
  // `preview-draft-true` stay distinct.
  return {
    assetId: `preview-${reviewStatus}-${hasFinalCut}`,
    ownerUserId: 'preview-owner',
    title: SAMPLE_TITLE,
    intro: '',
    coverMediaId: null,
    coverUrl: SAMPLE_COVER,
    coverSource: '',
    reviewStatus,
    vodState: hasFinalCut ? 'ready' : 'none',
    published: isPublished,
    releaseId: isPublished ? 'preview-release' : null,
    draftSequence: 1,
    finalCutState: hasFinalCut ? 'confirmed' : 'unconfirmed',
    finalCutMediaId: hasFinalCut ? 'preview-final' : null,
  }
}

/**
 * Both lists spread these flags in, so each is a finished load.
 */
const read = { loaded: true, loading: false, error: '' }

/** A video in every state of its review, and a production that came to nothing. */
export const SAMPLE_PROMOS: PromoCreationsState = {
  scope: 'preview-only',
  assets: {
    ...read,
    items: [
      videoOf('draft', false),
      videoOf('draft'),
      videoOf('pending'),
      videoOf('approved'),
      videoOf('published'),
      videoOf('rejected'),
      videoOf('unknown'),
    ],
  },
  productions: {
    ...read,
    items: [
      {
        id: 'preview-failed',
        ownerUserId: 'preview-owner',
        workId: 'preview-story',
        versionId: 'preview-version',
        title: '宣发视频生成失败样例',
        statusLabel: '生成失败',
        description: '',
        canContinue: false,
        createdAt: null,
        state: 'failed',
      },
    ],
  },
}
