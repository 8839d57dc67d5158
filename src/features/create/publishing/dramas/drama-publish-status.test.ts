/*
 * Checks the labels, reasons and allowed actions that dramaPublishStatus derives from a decoded
 * drama. The first tables and cases give the drama a publication; the last one leaves it out, so
 * the status has to come from the older fields. Both ways go through statusOf, which turns the
 * action flags into one string.
 */
import { expect, it } from 'vitest'
import { approvedVersion, sampleOwnedDrama, samplePublication } from '../../../../../tests/support/owned-drama'
import { decodeDramaWorkDetail } from '../../works/work-lists'
import { dramaPublishStatus, type DramaPublishStatus } from './drama-publish-status'

/**
 * The order here is the order of the words in the expected strings: a row that allows canRestore
 * before canPublish still expects "Publish Restore Watch".
 */
const ACTIONS = ['Edit', 'Publish', 'Premiere', 'Restore', 'Delist', 'Share', 'Watch'] as const

function statusOf(changes: object) {
  const drama = decodeDramaWorkDetail(sampleOwnedDrama(changes))
  // A sample that doesn't decode stops the test with the decoder's message instead of failing
  // later on a wrong label.
  if (!drama.ok) throw new Error(drama.message)
  const status = dramaPublishStatus(drama.data)
  const may = ACTIONS.filter((action) => status[`can${action}` satisfies keyof DramaPublishStatus])
  return { ...status, may: may.join(' ') }
}

/**
 * Fixtures for the table below: a version online, a change in review, the same change refused, and
 * a drama its author took down.
 */
const online = { online: approvedVersion, currentApproved: approvedVersion, firstPublishedAt: '2026-01-02T00:00:00Z' }
const candidate = { versionId: 'v2', submissionId: 's2', state: 'queued', reasonCode: null, reasonText: null }
const refused = { ...candidate, state: 'rejected', reasonText: '画面不清楚' }
const offline = { delistKind: 'author', currentApproved: approvedVersion }

// Each row gives the work status, the publication's changes, both labels, the reason and the
// allowed actions. "Watch" appears even in rows with nothing online, because the sample drama has
// episodes. A candidate gets an update label only beside an earlier publication: queued gives none
// in the "reviewing" row, but "修改审核中" in a "published" one.
it.each<[string, Parameters<typeof samplePublication>[1], string, string, string | null, string]>([
  ['draft', { may: ['canEdit'] }, '待发布', '', null, 'Edit Watch'],
  ['reviewing', { candidate }, '审核中', '', null, 'Watch'],
  ['rejected', { candidate: refused, may: ['canEdit'] }, '审核未通过', '', '画面不清楚', 'Edit Watch'],
  ['approved', { may: ['canPublish'] }, '审核通过', '', null, 'Publish Watch'],
  ['scheduled', {}, '已设置发布', '', null, 'Watch'],
  ['published', { ...online, may: ['canDelist'] }, '已发布 · 公开发布', '', null, 'Delist Share Watch'],
  ['published', { ...online, candidate }, '已发布 · 公开发布', '修改审核中', null, 'Share Watch'],
  ['published', { ...online, candidate: refused }, '已发布 · 公开发布', '修改未通过', '画面不清楚', 'Share Watch'],
  [
    'published',
    { ...online, candidate: { ...candidate, state: 'approved' } },
    '已发布 · 公开发布',
    '修改已通过，等待更新',
    null,
    'Share Watch',
  ],
  ['published', { ...online, hasUnsubmittedChanges: true }, '已发布 · 公开发布', '有未提交修改', null, 'Share Watch'],
  [
    'delisted',
    { ...offline, may: ['canRestore', 'canPublish'] },
    '已下架',
    '修改已通过，待重新发布',
    null,
    'Publish Restore Watch',
  ],
  ['delisted', { delistKind: 'platform', delistReason: '版权待核实' }, '已下架', '', '版权待核实', 'Watch'],
])('tells that a drama is %s with %j', (workStatus, changes, statusLabel, updateLabel, reasonText, may) => {
  const publication = samplePublication(workStatus, changes)
  expect(statusOf({ publication })).toMatchObject({ statusLabel, updateLabel, reasonText, may })
})

it('lets only be shared what everybody may see', () => {
  const shown = (preset: string) => {
    const version = { ...approvedVersion, preset }
    // The same version is both online and approved, so only the preset differs between the two
    // expectations.
    return statusOf({ publication: samplePublication('published', { online: version, currentApproved: version }) })
  }
  expect(shown('unlisted')).toMatchObject({ statusLabel: '已发布 · 链接可见', canShare: false })
  expect(shown('anonymous').canShare).toBe(true)
})

const premiereEligibility = { eligible: true }
const openSubmission = { submissionId: 's', versionId: 'v', state: 'queued', decision: null }
// These dramas have no publication. Being delisted or in review outweighs premiere eligibility, so
// those rows keep only "Watch". The published row has no episodes and can still be watched through
// its release, while the last row has neither and loses "Watch".
it.each<[object, string, string]>([
  [{ workStatus: 'delisted', premiereEligibility }, '已下架', 'Watch'],
  [{ openSubmission, premiereEligibility }, '审核中', 'Watch'],
  [{ workStatus: 'published', publishedReleaseId: 'r', publishedVersionId: 'v', episodeIds: [] }, '已发布', 'Watch'],
  [{ premiereEligibility }, '审核通过', 'Publish Premiere Watch'],
  [{ premiereEligibility, releaseMode: 'scheduled' }, '定时发布', 'Watch'],
  [{ premiereEligibility, premiereEntered: true }, '首映礼已排期', 'Watch'],
  [{ premiereEligibility: { eligible: false }, episodeIds: [] }, '待发布', 'Edit'],
])('works out how an older drama stands from %j', (changes, label, may) => {
  expect(statusOf(changes)).toMatchObject({ label, may })
})
