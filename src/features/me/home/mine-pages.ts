/** Where the me tab's own entries lead. */
export const MINE_PAGES = {
  friend: '/pages/social/add-friend',
  qr: '/pages/social/my-qr-code',
  assets: '/pages/me/my-assets',
  cast: '/pages/me/my-cast-roles',
  interviews: '/pages/me/my-interviews',
  history: '/pages/me/history-center',
  comments: '/pages/me/my-comments',
  sponsor: '/pages/me/my-orders?tab=sponsor',
  earnings: '/pages/me/earnings-center',
  points: '/pages/me/points-center',
  pointsTasks: '/pages/me/points-tasks',
  orders: '/pages/me/my-orders',
  help: '/pages/me/help-feedback',
  settings: '/pages/me/settings',
  profileEdit: '/pages/me/profile-edit',
} as const
