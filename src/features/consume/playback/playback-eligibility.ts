/*
 * Decides whether a video may play and what the viewer is told when it may not. Facts about the
 * host, the network and the resource are frozen into one eligibility value, and what is known of
 * the descriptor travels beside it as its own state. Binding checks both against the media id and
 * generation that the caller expects; playing also needs the full player. The message functions
 * read the same two values and give the first reason that applies.
 */
import { isH5DevUnlockEnabled } from '@/platform/h5-dev-unlock'
import { serverNowMs } from '@/platform/clock'
import type { PlaybackDescriptor } from '../content/playback-descriptor'
import { pickPlaybackSource } from './playback-source'

export type PlaybackNetwork = 'online' | 'weak' | 'offline'
export type ResourceAvailability = 'available' | 'unavailable' | 'deleted'

export interface PlaybackEligibility {
  readonly capability: 'full-player' | 'h5-preview-only'
  readonly network: PlaybackNetwork
  readonly resourceAvailability: ResourceAvailability
}

/** How far the descriptor of the video in play is. */
export type DescriptorState =
  | { readonly status: 'unrequested' | 'loading' }
  | { readonly status: 'available'; readonly descriptor: PlaybackDescriptor }
  | { readonly status: 'refreshing'; readonly previous: PlaybackDescriptor }
  | { readonly status: 'unavailable'; readonly reasonCode: string }

interface EligibilityInput {
  host: string
  network?: PlaybackNetwork
  resourceAvailability?: ResourceAvailability
}

/** Without a known resource nothing may be played. */
export function createPlaybackEligibility(input: EligibilityInput): PlaybackEligibility {
  const { host, network = 'online', resourceAvailability = 'unavailable' } = input
  const capability = host === 'app' || isH5DevUnlockEnabled() ? 'full-player' : 'h5-preview-only'
  return Object.freeze({ capability, network, resourceAvailability })
}

/**
 * A missing descriptor becomes the unavailable state with the reason code; the waiting states are
 * never made here. The freeze is shallow, so the descriptor itself is not frozen by it.
 */
export function toDescriptorState(
  descriptor: PlaybackDescriptor | null | undefined,
  reasonCode = 'playback_unavailable',
): DescriptorState {
  return Object.freeze(
    descriptor ? { status: 'available' as const, descriptor } : { status: 'unavailable' as const, reasonCode },
  )
}

/** An expiry that can't be read counts as past. */
export const isDescriptorExpired = ({ expiresAt }: PlaybackDescriptor): boolean =>
  !(Date.parse(expiresAt) > serverNowMs())

export interface BindingQuestion {
  eligibility: PlaybackEligibility
  descriptorState: DescriptorState
  expectedMediaId: string
  expectedGeneration: number
}

export function canBindDescriptor(question: BindingQuestion): boolean {
  const { eligibility, descriptorState, expectedMediaId, expectedGeneration } = question
  if (eligibility.network === 'offline' || eligibility.resourceAvailability !== 'available') return false
  // A refreshing state is refused too, although it still carries the previous descriptor.
  if (descriptorState.status !== 'available') return false
  const { descriptor } = descriptorState
  // Both must match: the right media id with generation 4 is refused when 5 is expected.
  if (descriptor.mediaId !== expectedMediaId || descriptor.generation !== expectedGeneration) return false
  // The expiry is measured at the moment of the call, so the same question can get true now and
  // false later.
  return !isDescriptorExpired(descriptor) && pickPlaybackSource(descriptor) !== undefined
}

export function canPlayDescriptor(question: BindingQuestion): boolean {
  return question.eligibility.capability === 'full-player' && canBindDescriptor(question)
}

/** Why nothing plays, in the viewer's words. */
export function playbackUnavailableMessage(eligibility: PlaybackEligibility, state?: DescriptorState): string | null {
  // The order ranks the reasons: a deleted work is reported as deleted even when the network is
  // away too.
  if (eligibility.resourceAvailability === 'deleted') return '作品已下架'
  if (eligibility.resourceAvailability !== 'available') return '播放资源不可用'
  if (eligibility.network === 'offline') return '网络已断开，无法继续播放'
  if (state?.status === 'loading') return '正在获取播放资源'
  if (state?.status === 'refreshing') return '正在刷新播放资源'
  return state?.status === 'unavailable' ? '暂不可播放' : null
}

/** The same for the episode player, which also tells what this build can't do and that the network is weak. */
export function eligibilityMessage(eligibility: PlaybackEligibility, state?: DescriptorState): string | null {
  if (eligibility.capability === 'h5-preview-only') return 'H5 仅提供预览承接，完整播放请打开 App'
  const unavailable = playbackUnavailableMessage(eligibility, state)
  // A weak network doesn't stop playback, so it is told only when no stronger reason was found.
  return unavailable ?? (eligibility.network === 'weak' ? '当前网络较弱，播放可能卡顿' : null)
}
