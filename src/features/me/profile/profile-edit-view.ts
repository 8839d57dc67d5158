import type { ProfileDraft } from './profile-draft'

export type ProfileField = 'displayName' | 'bio' | 'gender' | 'birthday' | 'region' | 'education' | 'tags'

export const PROFILE_FIELD_TITLES: Readonly<Record<ProfileField, string>> = {
  displayName: '名字',
  bio: '简介',
  gender: '性别',
  birthday: '生日',
  region: '所在地区',
  education: '教育经历',
  tags: '主页标签',
}

/** One's own profile as the editor shows it. */
export interface ProfileEditView {
  status: 'loading' | 'ready' | 'failed'
  loadError: string
  draft: ProfileDraft
  publicUserId: string
  /** With pictures that aren't saved yet. Empty where there is none. */
  avatarUrl: string
  coverUrl: string
  hasPicked: boolean
  hasChanges: boolean
  isSaving: boolean
}
