import type { PromoVersionRef } from '../../workbench/records/fields'
import { isSameVersion } from '../../workbench/records/fields'
import type { PromoResumeEntry, PromoWorkspace } from '../../workbench/records/promo-workspace'
import { PromoWorkbenchError } from '../../workbench/workbench-error'
import type { FlowRecord } from './flow-core'

/** What is known of the way from the assets to the video. Either record tells it. */
export type VideoFacts = PromoWorkspace | PromoResumeEntry

export const videoFactsOf = ({ resume, workspace }: Pick<FlowRecord, 'resume' | 'workspace'>): VideoFacts | null =>
  resume ?? workspace

/** The set of assets that the video is made of, once all of them are chosen. */
export const handoffOf = (facts: VideoFacts | null): PromoVersionRef | null =>
  facts?.coverage.state === 'ready' ? facts.coverage.handoff : null

export const hasHandoff = (facts: VideoFacts | null, handoff: PromoVersionRef | null | undefined): boolean =>
  isSameVersion(handoffOf(facts), handoff)

export const isVideoRunning = ({ generation_progress: progress, video_generation: video }: VideoFacts): boolean =>
  progress !== undefined || video.state === 'started'

export const hasVideoBegun = (facts: VideoFacts): boolean => isVideoRunning(facts) || facts.video_start !== undefined

export const isVideoRequested = (facts: VideoFacts | null): boolean => facts?.video_start_request?.state === 'pending'

/** Where a production that is opened belongs. It throws when the server doesn't know either. */
export function stageOf(facts: VideoFacts): 'assets' | 'generation' {
  if (!handoffOf(facts)) return 'assets'
  if (hasVideoBegun(facts)) return 'generation'
  if (facts.video_generation.state !== 'unknown') return 'assets'
  throw new PromoWorkbenchError('当前制作状态暂时无法核实，请稍后重试')
}
