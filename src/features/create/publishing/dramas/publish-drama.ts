/*
 * Publishes a drama in up to three requests, one after the other: read its snapshot, bind a ready
 * clip for the home feed, then set the release mode. The order matters, as the clip is chosen from
 * the snapshot and a failed binding stops the release. Failures come back as results, and those of
 * the last step are kept apart from the earlier ones, since by then the drama may have been
 * published.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, filledTrimmed, instant, wholeNumber } from '@/lib/decode'
import { unwrapData } from '../../works/record-readers'
import { mapDirectPublishError, PREVIEW_CLIP_MISSING, refuse, type DramaResult } from './drama-failures'
import { changeDrama, dramaPath } from './drama-service'

const revision = wholeNumber

const snapshotSchema = v.object({
  assetId: filledTrimmed,
  episodeIds: v.array(filledTrimmed),
  homePreviews: v.array(
    v.object({ episodeId: filledTrimmed, previewMediaId: filledTrimmed, revision, state: filledTrimmed }),
  ),
  homePreviewBinding: v.nullish(v.object({ episodeId: filledTrimmed, state: filledTrimmed, revision })),
  useFirstEpisodeForHomePreview: v.optional(v.unknown()),
})
/** What decides which clip of a drama the home feed shows. */
type DirectPublishSnapshot = v.InferOutput<typeof snapshotSchema>

export interface DramaReleaseMode {
  assetId: string
  releaseMode: 'scheduled'
  publishAt: string | null
}

/** Publishes a drama at an instant, or at once when there is none, and binds the clip that the home feed shows. */
export async function publishDrama(assetId: string, publishAt: string | null): Promise<DramaResult<DramaReleaseMode>> {
  const id = assetId.trim()
  if (!id) return refuse('视频标识不合法')
  try {
    const snapshot = decodeOrNull(
      snapshotSchema,
      unwrapData((await getConsumerApiClient().request(dramaPath(id))).data),
    )
    // An unreadable snapshot is null here and fails the same comparison, so nothing is changed on
    // the strength of it.
    if (snapshot?.assetId !== id) return refuse('正式发布失败，请稍后重试')
    const binding = chooseHomePreview(snapshot)
    // With no ready clip the drama may still go out if the snapshot says true outright; the field
    // is decoded as unknown, so 'true' or 1 doesn't count.
    if (!binding && snapshot.useFirstEpisodeForHomePreview !== true) return refuse(PREVIEW_CLIP_MISSING)
    if (binding) {
      const body = JSON.stringify(binding)
      await getConsumerApiClient().request(dramaPath(id, 'home-preview-binding'), { method: 'POST', body })
    }
  } catch (error) {
    // The false marks a failure before the release was asked for; setScheduledReleaseMode passes
    // true.
    return mapDirectPublishError(error, false)
  }
  return setScheduledReleaseMode(id, publishAt)
}

/** The bound episode's clip, else the first one that is ready. */
function chooseHomePreview({ episodeIds, homePreviews, homePreviewBinding }: DirectPublishSnapshot) {
  const ready = homePreviews.filter(({ state, episodeId }) => state === 'ready' && episodeIds.includes(episodeId))
  const active = homePreviewBinding?.state === 'active' ? homePreviewBinding : undefined
  // With ready clips for e1 and e2 and an active binding to e2 at revision 4, this gives e2 and 4.
  // If e2's clip isn't ready, it gives e1, still with 4. Without an active binding it gives e1 and
  // 0.
  const clip = ready.find(({ episodeId }) => episodeId === active?.episodeId) ?? ready[0]
  return clip && { episodeId: clip.episodeId, expectedRevision: active?.revision ?? 0 }
}

const releaseModeSchema = v.object({
  assetId: filledTrimmed,
  releaseMode: v.literal('scheduled'),
  publishAt: v.nullish(v.pipe(filledTrimmed, instant), null),
})

async function setScheduledReleaseMode(
  assetId: string,
  publishAt: string | null,
): Promise<DramaResult<DramaReleaseMode>> {
  try {
    // The mode is 'scheduled' even for publishing at once; leaving publishAt out is what tells the
    // two apart.
    const reply = await changeDrama(dramaPath(assetId, 'release-mode'), {
      mode: 'scheduled',
      ...(publishAt && { publishAt }),
    })
    const data = decodeOrNull(releaseModeSchema, unwrapData(reply))
    if (data?.assetId === assetId) return { ok: true, data }
    // The request went through, but its reply doesn't confirm this drama. The outcome is therefore
    // marked unknown instead of failed.
    return { ...refuse('正式发布未确认，请刷新后查看状态'), outcomeUnknown: true }
  } catch (error) {
    return mapDirectPublishError(error, true)
  }
}
