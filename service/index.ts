/*
 * Joins the route tables into two routers, one for the app and one for the tools under `/dev/`,
 * and leads a request to one of them. `answer` finds the world named in a header, then passes an
 * app call inwards through `strike`, `answerInMood` and `answerLagging` to the routes; tools skip
 * these layers. The worlds hang on `globalThis`, where requests and the sockets of `connect` share
 * them. Routes must keep to the world they are handed, since under lag it can be a copy.
 */
import { accountRoutes } from './account'
import { collectionRoutes } from './activity/collection-routes'
import { historyRoutes } from './activity/history-routes'
import { adRoutes, adTools } from './ads'
import { aiConsentRoutes } from './ai-consent'
import { appVersionRoutes } from './app-versions'
import { authRoutes } from './auth'
import { castAuthorRoutes } from './cast/author-routes'
import { castInviteeRoutes, castTools } from './cast/invitee-routes'
import { feedRoutes } from './catalogue/feed'
import { releaseRoutes } from './catalogue/releases'
import { wishRoutes } from './catalogue/wishes'
import { commentRoutes, commentTools } from './comments'
import { consumptionRoutes } from './consumption'
import { chatRoutes, storyTalkRoutes } from './creation/chats'
import { dramaRoutes, dramaTools } from './creation/dramas/drama-routes'
import { interviewerTools } from './creation/interviewer-tools'
import { guestAnswerRoutes } from './creation/interviews/guest-answers'
import { ownInterviewRoutes } from './creation/interviews/own-interviews'
import { speechRoutes } from './creation/speech/read-aloud'
import { storyRoutes } from './creation/stories/story-routes'
import { findToldStory, listToldStories } from './creation/stories/told-releases'
import { voiceRecognitionRoutes } from './creation/voice/recognition'
import { voiceMessageRoutes } from './creation/voice/voice-messages'
import { voiceSockets, voiceStreamRoutes } from './creation/voice/voice-streams'
import { voiceTools } from './creation/voice/voice-tools'
import { workListRoutes } from './creation/works/work-lists'
import { danmakuRoutes, danmakuTools } from './danmaku'
import { devToolRoutes } from './dev-tools'
import { eventRoutes } from './events'
import { faultRoutes, strike } from './faults'
import { answerLagging } from './lagging'
import { legalRoutes, legalToolRoutes } from './legal'
import { projectCatalogueRoutes } from './library/project-catalogue'
import { libraryRoutes, libraryTools } from './library/library-routes'
import { mediaRoutes } from './media'
import { answerInMood } from './mood'
import { minorModeRoutes, minorModeTools } from './minor-mode'
import { chapterRoutes } from './novels/chapters'
import { listeningRoutes } from './novels/listening'
import { ownAccountRoutes, ownAccountTools } from './own-account/own-account-routes'
import { playbackAnalyticsRoutes, playbackAnalyticsTools } from './playback-analytics'
import { audienceRoutes } from './premieres/audience-routes'
import { applicationRoutes, applicationTools } from './premieres/applications/application-routes'
import { eveningRoutes } from './premieres/evening-routes'
import { premiereTools } from './premieres/evening-tools'
import { premiereHubRoutes } from './premieres/hub-routes'
import { liveShareRoutes } from './premieres/live-share'
import { ceremonyAudioRoutes } from './premieres/ceremony-audio-routes'
import { participantRoutes } from './premieres/participants'
import { publicPremiereRoutes } from './premieres/public-premieres'
import { redCarpetRoutes } from './premieres/red-carpet/red-carpet-routes'
import { premiereResultRoutes } from './premieres/results/result-routes'
import { invitationRoutes } from './premieres/invitation-routes'
import { ticketRoutes } from './premieres/ticket-routes'
import { personRoutes } from './promo/persons/person-routes'
import { productionRoutes } from './promo/creation-routes'
import { cutUploadRoutes } from './promo/films/cut-uploads'
import { filmRoutes } from './promo/films/film-routes'
import { findReleasedFilm } from './promo/films/released-films'
import { generationRoutes } from './promo/generation-routes'
import { promoTools } from './promo/promo-tools'
import { workbenchRoutes } from './promo/workbench-routes'
import { readingProgressRoutes, readingProgressTools } from './reading-progress'
import { Refusal, refused } from './replies'
import { createRouter } from './router'
import { shareRoutes } from './shares'
import { codeRoutes } from './social/code-routes'
import { friendRequestRoutes } from './social/friend-request-routes'
import { messageRoutes } from './social/messages/message-routes'
import { notificationRoutes } from './social/notifications/notification-routes'
import { peopleRoutes } from './social/people-routes'
import { partyRoutes } from './social/watch/party-routes'
import { createSocketRouter } from './sockets'
import { supportRoutes, supportTools } from './support'
import { uploadRoutes, uploadTools } from './uploads'
import { watchRewardRoutes, watchRewardTools } from './watch-reward'
import { financeRoutes, financeTools } from './wallet/finance-routes'
import { pointsRoutes, pointsTools } from './wallet/points-routes'
import { productionOrderRoutes } from './wallet/production/production-routes'
import { promoSupportRoutes } from './wallet/promo-support-routes'
import { promotionRoutes } from './wallet/promotion/promotion-routes'
import { rewardRoutes } from './wallet/reward-routes'
import { storeRoutes, storeTools } from './wallet/store-routes'
import { withdrawalRoutes } from './wallet/withdrawals/withdrawal-routes'
import { createWorld, type World } from './world'

export { signInPeople } from './people'

/**
 * The tables are spread into one object under keys such as `GET /dev/faults`, so of two entries
 * with the same key the later one wins without a word. A new table needs keys that no other here
 * has.
 */
const routeApp = createRouter({
  ...authRoutes,
  ...aiConsentRoutes,
  ...accountRoutes,
  ...ownAccountRoutes,
  ...legalRoutes,
  ...minorModeRoutes,
  ...pointsRoutes,
  ...rewardRoutes,
  ...financeRoutes,
  ...productionOrderRoutes,
  ...promotionRoutes,
  ...withdrawalRoutes,
  ...promoSupportRoutes,
  ...storeRoutes,
  ...mediaRoutes,
  ...uploadRoutes,
  ...supportRoutes,
  ...appVersionRoutes,
  ...feedRoutes,
  ...releaseRoutes,
  ...wishRoutes,
  ...shareRoutes,
  ...commentRoutes,
  ...danmakuRoutes,
  ...eventRoutes,
  ...playbackAnalyticsRoutes,
  ...watchRewardRoutes,
  ...readingProgressRoutes,
  ...chapterRoutes,
  ...listeningRoutes,
  ...chatRoutes,
  ...storyTalkRoutes,
  ...filmRoutes,
  ...cutUploadRoutes,
  ...storyRoutes,
  ...ownInterviewRoutes,
  ...guestAnswerRoutes,
  ...workListRoutes,
  ...dramaRoutes,
  ...voiceMessageRoutes,
  ...speechRoutes,
  ...voiceStreamRoutes,
  ...voiceRecognitionRoutes,
  ...consumptionRoutes,
  ...collectionRoutes,
  ...historyRoutes,
  ...adRoutes,
  ...liveShareRoutes,
  ...eveningRoutes,
  ...audienceRoutes,
  ...applicationRoutes,
  ...ticketRoutes,
  ...participantRoutes,
  ...invitationRoutes,
  ...premiereHubRoutes,
  ...publicPremiereRoutes,
  ...redCarpetRoutes,
  ...premiereResultRoutes,
  ...ceremonyAudioRoutes,
  ...productionRoutes,
  ...workbenchRoutes,
  ...personRoutes,
  ...generationRoutes,
  ...castAuthorRoutes,
  ...castInviteeRoutes,
  ...projectCatalogueRoutes,
  ...peopleRoutes,
  ...messageRoutes,
  ...notificationRoutes,
  ...partyRoutes,
  ...friendRequestRoutes,
  ...codeRoutes,
  ...libraryRoutes,
})
const routeTools = createRouter({
  ...devToolRoutes,
  ...ownAccountTools,
  ...legalToolRoutes,
  ...minorModeTools,
  ...uploadTools,
  ...commentTools,
  ...danmakuTools,
  ...supportTools,
  ...playbackAnalyticsTools,
  ...watchRewardTools,
  ...readingProgressTools,
  ...adTools,
  ...interviewerTools,
  ...pointsTools,
  ...financeTools,
  ...storeTools,
  ...dramaTools,
  ...voiceTools,
  ...promoTools,
  ...castTools,
  ...premiereTools,
  ...applicationTools,
  ...libraryTools,
  ...faultRoutes,
})

/** The local back end answers the app's calls and pictures, and the switches under `/dev/`. */
export const answers = (path: string): boolean => /^\/(api|media)\/|^\/dev\/[^./]+$/.test(path)

export async function answer(request: Request, client: { isLocal: boolean }): Promise<Response> {
  // Without the header the call belongs to `default`. A name not seen before makes a new world on
  // the spot, so a mistyped one meets a fresh state, not an error.
  const world = worldOf(request.headers.get('x-service-world') ?? 'default')
  const isTool = new URL(request.url).pathname.startsWith('/dev/')
  // Nothing runs yet; the layers outside decide whether and when. `asked` is the live world for a
  // write, but can be an earlier copy for a read under lag. Such a read may run the routes more
  // than once, when a copy has grown during the answer and is thrown away.
  const answerApp = () => answerLagging(request, world, (asked) => routeApp(request, asked))
  // `strike` stands outermost, so an order beats the mood, and a request that it refuses or drops
  // before the work never reaches the lag: no copy of the world is made for it. With `drop-early`
  // all this starts 500 ms late, and the 800 ms of lag count from when the routes are done.
  if (!isTool) return strike(request, world, () => answerInMood(request, world, answerApp))
  // A client from elsewhere hears the same 404 whatever tool it asks for, and no tool runs.
  return client.isLocal ? routeTools(request, world) : refused(new Refusal(404, 'not_found'))
}

/** Answers the sockets of the app. */
export const connect = createSocketRouter(voiceSockets, () => kept.tavloWorlds?.values() ?? [])

// An edit loads these modules anew; kept here, the state outlives it and nobody is signed out.
const kept = globalThis as { tavloWorlds?: Map<string, World> }

/** Each browser test names a world of its own, so that tests can run side by side. */
function worldOf(name: string): World {
  // Made at the first request and found again by later ones, also after the modules were loaded
  // anew. Until then `connect` has no worlds to go through, hence its empty list.
  const worlds = (kept.tavloWorlds ??= new Map())
  // Only `default` is handed `console.info`; worlds with other names get `undefined` in its place.
  const world: World = worlds.get(name) ?? createWorld(name === 'default' ? console.info : undefined)
  // Set at every request, not only on a new world: a kept one would otherwise go on calling the
  // functions of modules from before an edit.
  world.findPublished = findPublished
  world.listToldStories = listStories
  worlds.set(name, world)
  return world
}

/**
 * Takes the world from `this`, so it must be called as a method of one. A lagging copy carries the
 * very same function, and called there it searches the copy; one tied to the live world would show
 * a release before its time.
 */
function findPublished(this: World, releaseId: string): ReturnType<World['findPublished']> {
  // Films are searched only when no story is found, so a story wins if both have the id.
  return findToldStory(this, releaseId) ?? findReleasedFilm(this, releaseId)
}

/**
 * Relies on `this` in the same way, so that a copy lists the stories it holds itself.
 */
function listStories(this: World): ReturnType<World['listToldStories']> {
  return listToldStories(this)
}
