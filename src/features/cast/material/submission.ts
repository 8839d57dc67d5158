/*
 * Keeps the local record of one submission, the checks around it and the handover to the result
 * page. A record starts idle, and bindCastMaterialUpload returns a copy that is either bound or
 * failed. castSubmissionHandoff holds the details of what was sent in module memory, so they last
 * from one page to the next but not through a reload.
 */
import { shallowRef } from 'vue'

/** What somebody sends for their role. Each change gives a new record. */
export interface CastMaterialSubmission {
  /**
   * Made here from the clock, not given by the server.
   */
  castSubmissionId: string
  invitationId: string
  roleName: string
  phase: 'idle' | 'bound' | 'failed'
  mediaId: string | null
  transportAssetId: string | null
  /** Why it was not bound. */
  message: string | null
  visualSeed: boolean
}

export const MATERIAL_RECEIVED = '素材已由服务端接收'

export const createCastMaterialSubmission = ({
  invitationId,
  roleName,
  visualSeed,
}: Pick<CastMaterialSubmission, 'invitationId' | 'roleName' | 'visualSeed'>): CastMaterialSubmission => ({
  castSubmissionId: `cast-${Date.now()}`,
  invitationId: invitationId || 'inv-visual-seed',
  roleName: roleName || '角色',
  phase: 'idle',
  mediaId: null,
  transportAssetId: null,
  message: null,
  visualSeed,
})

/**
 * The phase alone isn't enough: with phase bound, a mediaId and transportAssetId null this is
 * false.
 */
export const isCastSubmissionBound = ({
  phase,
  mediaId,
  transportAssetId,
  visualSeed,
}: Pick<CastMaterialSubmission, 'phase' | 'mediaId' | 'transportAssetId' | 'visualSeed'>): boolean =>
  phase === 'bound' && Boolean(mediaId && transportAssetId) && !visualSeed

export const SAMPLE_SENDS_NOTHING = 'visualSeed 不得伪造成功上传'

export type CastBinding =
  | { ok: true; submission: CastMaterialSubmission }
  | {
      ok: false
      reasonCode: 'visual_seed_forbidden' | 'server_bind_missing'
      message: string
      submission: CastMaterialSubmission
    }

/** Only what the server has named counts as sent. */
export function bindCastMaterialUpload(
  submission: CastMaterialSubmission,
  { mediaId, componentId }: { mediaId: string; componentId: string },
): CastBinding {
  // The copy keeps its castSubmissionId and role, but gives up its mediaId, so a failed record
  // names no material.
  const refuse = (reasonCode: 'visual_seed_forbidden' | 'server_bind_missing', message: string): CastBinding => ({
    ok: false,
    reasonCode,
    message,
    submission: { ...submission, phase: 'failed', mediaId: null, message },
  })
  // Comes before the check of the ids: a sample is refused even if the answer has both.
  if (submission.visualSeed) return refuse('visual_seed_forbidden', SAMPLE_SENDS_NOTHING)
  if (!mediaId || !componentId) return refuse('server_bind_missing', '服务端未返回素材绑定证据')
  const bound = { phase: 'bound', mediaId, transportAssetId: componentId, message: null } as const
  return { ok: true, submission: { ...submission, ...bound } }
}

export type CastMaterialSelection =
  | { ok: true; kind: 'photo' | 'voice'; filePath: string }
  | { ok: false; message: string }

/**
 * The trimmed path is the one passed on. An empty path is reported before an unknown kind, so a
 * call with both faults speaks of the file.
 */
export function checkCastMaterialSelection(kind: string, path: string): CastMaterialSelection {
  const filePath = path.trim()
  if (!filePath) return { ok: false, message: '未选择有效文件' }
  if (kind !== 'photo' && kind !== 'voice') return { ok: false, message: '仅支持照片或语音素材' }
  return { ok: true, kind, filePath }
}

export interface CastSubmissionHandoff extends Record<
  'invitationId' | 'mediaId' | 'transportAssetId' | 'roleName' | 'castSubmissionId',
  string
> {
  /** As the invitation has named it. */
  workTitle?: string
}

/**
 * One slot for the whole app: a write replaces what was there, and reading doesn't empty it.
 */
const handedOver = shallowRef<CastSubmissionHandoff | null>(null)

/** Tells the result page what was really sent; its address proves nothing. Gone with the next start. */
export const castSubmissionHandoff = {
  read: () => handedOver.value,
  write: (submission: CastSubmissionHandoff): void => void (handedOver.value = submission),
  clear: (): void => void (handedOver.value = null),
}
