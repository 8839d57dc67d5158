/** What somebody reads before they accept a role. */
export interface CastAcceptContext {
  /**
   * Filled in for both kinds of link, ordinary and sample.
   */
  inviterChip: string
  roleName: string
  heroSub: string
  why: string
  need: string
  scope: string
  authorHandling: string
}

/** What became of the material that somebody has sent. */
export interface CastStanding {
  status: string
  text: string
  /**
   * Success is for approved material, warning for something still awaited from the author or the
   * invitee, neutral for a refusal by either of them.
   */
  tone: 'success' | 'warning' | 'neutral'
}

export const MISSING_ACCEPT_TEXTS: CastAcceptContext = {
  inviterChip: '邀请人未提供',
  roleName: '角色名称未提供',
  heroSub: '邀请详情未提供',
  why: '邀请说明未提供',
  need: '以邀请要求为准',
  scope: '以授权说明为准',
  authorHandling: '提交后由作者审核',
}

/**
 * The texts for an ordinary link. The role name here also stands in on a sample link that names no
 * role.
 */
export const ACCEPT_TEXTS: CastAcceptContext = {
  inviterChip: '参演邀请',
  roleName: '角色',
  heroSub: '不用会表演，上传本人照片或一句话，就能来演这个角色。',
  why: '仅处理与当前账号匹配、未过期且未撤销的邀请。',
  need: '照片、音频与明确授权确认',
  scope: '以服务端邀请与授权记录为准',
  authorHandling: '提交后由作品作者审核',
}

/**
 * Used when the link carries visualSeed=1. The page replaces the role name, so changing it here
 * doesn't show there.
 */
export const SAMPLE_ACCEPT_TEXTS: CastAcceptContext = {
  inviterChip: '林晚邀请你参演',
  roleName: '角色',
  heroSub: '不用会表演，上传本人授权照片和一句话，先生成角色试镜预览，作者确认后进入正片角色候选。',
  why: '林晚觉得，这个角色的神情和语气都很像你。',
  need: '上传本人照片 / 10 秒语音 / 授权确认',
  scope: '仅用于本作品正片试镜、角色海报和正片制作',
  authorHandling: '提交后先由作者审核',
}
