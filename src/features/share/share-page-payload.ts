import { buildPublicShareUrl } from '@/lib/share-url'

/** What a page hands to the share panel for one release. */
export interface SharePagePayload {
  releaseId: string
  title: string
  /** The author's name. */
  fromUser: string
  subtitle: string
  tags: string[]
  previewSeconds: number
  /** "" when no safe link can be made. */
  shareUrl: string
}

export interface SharedRelease {
  releaseId: string
  title?: string
  fromUser?: string
  subtitle?: string
  tags?: readonly string[]
  /** Opens a release that isn't public to anybody who gets the link. */
  capabilityToken?: string
}

export function buildSharePagePayload(release: SharedRelease): SharePagePayload {
  const { title = '', fromUser = '', subtitle = '', tags = [], capabilityToken = '' } = release
  const releaseId = release.releaseId.trim()
  return {
    releaseId,
    title: title.trim(),
    fromUser: fromUser.trim(),
    subtitle: subtitle.trim(),
    tags: [...tags],
    previewSeconds: 45,
    shareUrl: buildPublicShareUrl('/pages/h5/share-page', { id: releaseId, t: capabilityToken.trim() }) ?? '',
  }
}
