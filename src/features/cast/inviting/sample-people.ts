/*
 * Fixed sample roles and friends, which the role selection page shows instead of server data when
 * it is opened with visualSeed=1.
 */
import type { InviteFriendOption, InviteRoleOption } from './invite-options'

/**
 * Kept as a const tuple, so that destructuring its first element yields a role that can't be
 * undefined.
 */
export const SAMPLE_INVITE_ROLES = [
  { roleId: 'sample-grandma', name: '外婆', description: '68 岁，话少，心里装着人' },
  { roleId: 'sample-girl', name: '年轻时的妈妈', description: '24 岁，爱笑，骑车很快' },
  { roleId: 'sample-neighbour', name: '修伞的师傅', description: '55 岁，手巧，嗓门大' },
] as const satisfies readonly InviteRoleOption[]

export const SAMPLE_FRIENDS: readonly InviteFriendOption[] = [
  { friendId: 'sample-aunt', name: '周桂兰', description: '姨婆', avatarUrl: null },
  { friendId: 'sample-cousin', name: '小满', description: '表妹', avatarUrl: null },
  { friendId: 'sample-friend', name: '阿诺', description: '大学同学', avatarUrl: null },
]
