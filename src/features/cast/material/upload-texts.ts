/** What the upload page shows. The invitee can't change it there. */
export interface CastUploadContext {
  workTitle: string
  roleName: string
  age: string
  height: string
  weight: string
  intro: string
  authNote: string
}

export const MISSING_UPLOAD_TEXTS: CastUploadContext = {
  workTitle: '作品名称未提供',
  roleName: '角色名称未提供',
  age: '未提供',
  height: '未提供',
  weight: '未提供',
  intro: '未提供',
  authNote: '请核对本次邀请的授权说明',
}

/**
 * What the upload page starts with. Once the invitation is read, its title and role name replace
 * the first two, and the other lines stay.
 */
export const UPLOAD_TEXTS: CastUploadContext = {
  workTitle: '参演作品',
  roleName: '角色',
  age: '未填写',
  height: '未填写',
  weight: '未填写',
  intro: '尚未提供参演说明',
  authNote: '只有本人明确授权且服务端绑定成功的素材才会进入审核。',
}

/**
 * Shown whole for a sample link, for which no invitation is read and no file is sent.
 */
export const SAMPLE_UPLOAD_TEXTS: CastUploadContext = {
  workTitle: 'vorevar',
  roleName: '外婆',
  age: '62 岁',
  height: '160 cm',
  weight: '56 kg',
  intro: '我想演外婆，因为我也很想念自己的家人。',
  authNote: '我授权素材用于《vorevar》正片角色试镜、角色海报和正片制作。作者审核前可撤回。',
}
