/**
 * Expands compact tables of screen names into one flat, read-only list with an entry for each
 * screen. The area and task keys supply the route and the task id, while the smaller tables and
 * sets below add what differs from screen to screen. All of it is built once, when the module
 * loads, so those constants must stand above SCREEN_REGISTRY. An id may occur only once, because
 * the side tables and the lookups elsewhere go by the id alone, without the area.
 */
export interface ScreenRegistryEntry {
  readonly screenId: string
  /**
   * The area "common" gives "common" before DERIVED is asked; what neither covers is "demo".
   */
  readonly sourceKind: 'demo' | 'derived' | 'common'
  /** The area of the app: the folder in the route. */
  readonly flow: string
  /**
   * The task key with a fixed prefix: "LOCAL-M5-008" for home.
   */
  readonly taskId: string
  /**
   * An alias counts as one before a screen state is considered.
   */
  readonly kind: 'route' | 'alias' | 'state-screen'
  /**
   * Every entry holds the same array.
   */
  readonly targets: readonly string[]
  /** Without a leading slash. */
  readonly routePath: string
  /** The one state of its parent that a state screen shows. */
  readonly screenState: string | null
  /** The screen that an alias stands for. */
  readonly aliasOf: string | null
  /**
   * Having a parent doesn't make a state screen: premiere-drama-detail has one and is still a
   * "route".
   */
  readonly parentScreenId: string | null
  /** Describes the screen. Pages guard themselves. */
  readonly requiresAuth: boolean
  /**
   * Kept apart from the policy in PUBLIC_PAGES, which describes the pages that a link may open.
   */
  readonly linkPolicy: 'internal' | 'verified-link' | 'none'
  readonly lifecycle: 'reachable'
}

/** Screens by area and by the number of the task that they belong to. */
const SCREENS: Record<string, Record<string, string>> = {
  consume: {
    '008':
      'splash home drama-detail promo-video-detail author-profile user-profile search tag-collection novel-detail ' +
      'novel-directory creator-list cast-list reviews-list',
    '009': 'player video-detail reader novel-reader novel-read-content',
  },
  h5: {
    '009': 'share-page share-landing app-download',
    '012': 'h5-invite h5-accept h5-chat h5-complete',
    '018': 'premiere-live-share',
  },
  auth: { '007': 'login register register-success forgot-password forgot-set' },
  create: {
    '010': 'create-entry interview outline outline-generated outlines',
    '011': 'work-progress manuscript novel-editor novel-title-edit novel-author-edit novel-generating',
    '012': 'invite-manage interview-summary',
  },
  cast: {
    '013': 'starring-select starring-auth starring-preview role-invite cast-role-select cast-accept',
    '014': 'cast-upload cast-complete cast-review cast-confirmed-detail role-versions',
  },
  trailer: {
    '015': 'trailer-settings photo-auth trailer-generating trailer-done trailer-share promo-share-center',
  },
  launch: {
    '016':
      'launch-apply launch-invite-settings support-h5 support-help-success support-success support-failed ' +
      'conference-apply',
    '017':
      'conference premiere-drama-detail conference-lobby conference-check-in my-launch-invite-watch ' +
      'launch-watch-reserve-h5 watch-reserve-success',
    '018':
      'conference-room conference-theater conference-creator-ready conference-live conference-live-creator ' +
      'conference-credits conference-curtain-call conference-premiere-poster conference-report conference-pre-ad',
  },
  social: {
    '019':
      'relationship-center friend-requests add-friend add-friend-requests add-friend-friends scan-code ' +
      'scan-user-result my-qr-code',
    '020':
      'watch-together messages chat-thread watch-room message-audit-list message-earning-list message-service-list ' +
      'message-system-detail message-following-updates message-reactions stranger-messages message-following-detail',
  },
  me: {
    '007':
      'mine-home mine-guest profile-edit settings account-security privacy-settings help-feedback reset-password ' +
      'password-success change-phone-verify change-phone-new change-phone-success device-sessions account-closure',
    '012': 'my-interviews',
    '014': 'my-cast-roles cast-reupload-detail cast-pending-detail cast-rejected-detail',
    '016': 'my-launches my-launch-detail',
    '021': 'collection-center history-center my-comments',
    '022': 'points-center points-buy points-success points-detail pro-production-purchase pro-production-success',
    '023': 'earnings-center withdraw withdraw-success withdraw-records withdraw-record-detail withdraw-apply',
    '024': 'my-novels my-dramas drama-publish-detail drama-publish-editor drama-asset-detail',
  },
  biz: { '025': 'hot-promo' },
  common: { '004': 'forbidden not-found' },
}

/**
 * From the alias to the screen it stands for, which must be in the registry too. The two may lie
 * in different areas: manuscript belongs to create, novel-detail to consume. An alias keeps its
 * own route.
 */
const ALIASES: Record<string, string> = {
  'video-detail': 'player',
  reader: 'novel-read-content',
  'novel-reader': 'novel-detail',
  'share-landing': 'share-page',
  'tag-collection': 'search',
  manuscript: 'novel-detail',
  'launch-apply': 'conference-apply',
  withdraw: 'withdraw-apply',
}

const PARENTS: Record<string, string> = {
  'conference-check-in': 'conference-lobby',
  'premiere-drama-detail': 'conference',
}

/**
 * Areas whose screens need a sign-in unless the next set turns that round.
 */
const SIGNED_IN_FLOWS = words('create cast trailer social me')
/**
 * Turns the rule of the area round in either direction: mine-guest needs no sign-in although "me"
 * does, and the other four need one although "launch" doesn't.
 */
const OTHER_THAN_THEIR_FLOW = words(
  'mine-guest launch-apply launch-invite-settings my-launch-invite-watch conference-apply',
)
const DERIVED = words('premiere-live-share tag-collection forgot-set device-sessions account-closure')
const WITHOUT_LINKS = words('splash forbidden not-found')
/**
 * Screens outside of h5 only; those of h5 get the same policy by their area.
 */
const OPENED_BY_SHARED_LINKS = words('support-h5 support-help-success launch-watch-reserve-h5 watch-reserve-success')
const TARGETS = ['app', 'h5']

/**
 * The entries keep the written order, since keys such as "008" have a leading zero and so aren't
 * sorted as array indexes. Names must be parted by exactly one blank: two would yield an empty id,
 * and a string continued on the next line without its closing blank would fuse two names.
 */
export const SCREEN_REGISTRY: readonly ScreenRegistryEntry[] = Object.entries(SCREENS).flatMap(([flow, tasks]) =>
  Object.entries(tasks).flatMap(([task, screenIds]) =>
    screenIds.split(' ').map((id) => describeScreen(flow, task, id)),
  ),
)

function describeScreen(flow: string, task: string, screenId: string): ScreenRegistryEntry {
  const aliasOf = ALIASES[screenId] ?? null
  // The only state screen, so its state is written here and not in a table.
  const screenState = screenId === 'conference-check-in' ? 'check-in' : null
  // The comparison of the two sets is an exclusive or: settings gives true !== false, hence true;
  // mine-guest gives true !== true, hence false; conference-apply gives false !== true, hence
  // true. The route is the area plus the id, except that forgot-password lives at
  // "pages/auth/forgot".
  return {
    screenId,
    sourceKind: flow === 'common' ? 'common' : DERIVED.has(screenId) ? 'derived' : 'demo',
    flow,
    taskId: `LOCAL-M5-${task}`,
    kind: aliasOf ? 'alias' : screenState ? 'state-screen' : 'route',
    targets: TARGETS,
    routePath: `pages/${flow}/${screenId === 'forgot-password' ? 'forgot' : screenId}`,
    screenState,
    aliasOf,
    parentScreenId: PARENTS[screenId] ?? null,
    requiresAuth: SIGNED_IN_FLOWS.has(flow) !== OTHER_THAN_THEIR_FLOW.has(screenId),
    linkPolicy: linkPolicyOf(flow, screenId),
    lifecycle: 'reachable',
  }
}

/**
 * WITHOUT_LINKS is asked first and so outranks the other rules. Then "h5" admits its whole area,
 * and screens elsewhere need to be named: support-h5 lies in launch and gets "verified-link" by
 * its name.
 */
function linkPolicyOf(flow: string, screenId: string): ScreenRegistryEntry['linkPolicy'] {
  if (WITHOUT_LINKS.has(screenId)) return 'none'
  return flow === 'h5' || OPENED_BY_SHARED_LINKS.has(screenId) ? 'verified-link' : 'internal'
}

/**
 * Splits at single blanks, like the screen table.
 */
function words(text: string): ReadonlySet<string> {
  return new Set(text.split(' '))
}
