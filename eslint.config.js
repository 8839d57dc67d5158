import vue from 'eslint-plugin-vue'
import { parser } from 'typescript-eslint'

const LOOKBEHIND = /\(\?<[=!]/.source
// An iPhone before iOS 16.4 can't read a script with a lookbehind: every page that loads it stays empty.
const lookbehind = {
  selector: `Literal[regex.pattern=/${LOOKBEHIND}/]`,
  message: 'iOS before 16.4 knows no lookbehind.',
}
const circle = {
  selector: 'CallExpression[callee.name="goBackOr"] CallExpression[callee.name="openPage"]',
  message: 'The way back from that page would lead here again. Use goUp.',
}
// The other linter can't read templates.
const folded = {
  selector: 'SpreadElement > ObjectExpression',
  message: 'Nothing is merged here: write the fields without the spread.',
}
const bareNotice = {
  // The slot may stand behind a condition.
  selector: [0, 1]
    .map((place) => `VElement[startTag.attributes.${place}.key.argument.name="actions"]`)
    .map((bar) => `${bar} VElement[name="p"] > VStartTag > VAttribute[key.name="role"]`)
    .join(', '),
  message: 'What is said above the buttons is a StateNotice in the slot "notice".',
}
const IN_TEMPLATES = [circle, folded, bareNotice]

// A list lacks the statuses and codes that a server will invent, and what was refused would count as unheard of for ever.
const STATUS = 'Literal[raw=/^[45]\\d\\d$/]'
const statuses = {
  selector: ['400', '422']
    .flatMap((one) => [`Literal[raw="${one}"] ~ ${STATUS}`, `${STATUS} ~ Literal[raw="${one}"]`])
    .map((neighbours) => `ArrayExpression > ${neighbours}`)
    .join(', '),
  message: 'Whether a request was refused is asked of isRefusal. Tables only give the words.',
}
const REFUSED = ['[operator=/^[<>]=?$/][right.raw=/^(399|400|499)$/]', '[operator="<"][right.raw="500"]']
const compared = {
  selector: ['[left.name="status"]', '[left.property.name="status"]']
    .flatMap((status) => [...REFUSED, '[right.raw="408"]'].map((range) => `BinaryExpression${status}${range}`))
    .join(', '),
  message: 'Whether a request was refused is asked of isRefusal, and whether it may have worked of isOutcomeUnknown.',
}
const WITH_STATUSES = [
  // Here it is decided.
  'src/api/{api-client-error,map-failed-response}.ts',
  // What an answer to one read says of it.
  'src/features/consume/search/search-store.ts',
  'src/features/promo/characters/person-reads.ts',
  'src/platform/video-source.ts',
  // That nobody is signed in, or may do so, says nothing about a payment.
  'src/features/wallet/app-store/settlement-calls.ts',
  // Words.
  'src/features/create/publishing/covers/map-cover-generation-failure.ts',
  'src/features/create/chat/voice/recognition/recognition-reply.ts',
]

// A guest who becomes known is nobody new, and somebody who leaves takes all of theirs along.
const ACCOUNT = '[callee.object.callee.name=/^get(AccountState|ConsumerSession)$/]'
const byHand = {
  selector: [ACCOUNT, '[callee.object.name=/^(account|session)$/]']
    .map((owner) => `CallExpression[callee.property.name="subscribe"]${owner}`)
    .concat('ImportSpecifier[imported.name="subscribeSessionChanges"]')
    .join(', '),
  message: 'Pages that guests may open hear of sessions through useVisitor.',
}
const GUESTS_PAGES = [
  'src/features/{consume,share,launch,cast/acceptance,social/profile}/**/*.{ts,vue}',
  'src/pages/{consume,h5,launch}/*.vue',
]
const NOT_FOR_GUESTS = [
  // It asks to sign in.
  'src/features/launch/apply/use-premiere-application.ts',
  // They outlive the pages of a premiere, and end with the session.
  'src/features/launch/live/{installed-adapter,dominate-sender}.ts',
]

// Phones close apps in the middle of a sentence.
const LONG_TEXTS = ['textarea', 'KeyboardInputPopup', 'PromoRegenerationDialog']
const unkept = {
  selector: [
    `VElement[rawName=/^(${LONG_TEXTS.join('|')})$/]`,
    'VElement[rawName="CountedTextField"] VAttribute[key.name="long"]',
  ].join(', '),
  message: 'Keep what is written here until it is sent (keptText), and add the file to KEPT.',
}
const KEPT = [
  // What they hold is kept by whoever calls them.
  'src/components/{dialog/KeyboardInputPopup,field/CountedTextField}.vue',
  'src/features/promo/characters/PromoRegenerationDialog.vue',
  'src/features/cast/review/CastReviewScreen.vue',
  'src/features/consume/comments/{CommentsSheetShell,PlayerCommentsSheet}.vue',
  'src/features/consume/detail/ReviewWritePanel.vue',
  'src/features/create/interviews/{guest/H5ChatScreen,self/SelfAnswerCard}.vue',
  'src/features/create/publishing/{dramas/editor/EditorProfileCard,story-info/StoryInfoEditorScreen}.vue',
  'src/features/create/tab/screen/CreateChatComposer.vue',
  'src/features/launch/{apply/steps/SpeechField,invite/sending/LaunchWatchInviteScreen}.vue',
  'src/features/me/profile/fields/ProfileEditBasicFields.vue',
  'src/features/promo/characters/PromoPersonSheet.vue',
  'src/features/promo/wizard/{asset-form/PromoAssetForm,object-assets/PromoCandidateSheet}.vue',
  'src/features/social/interactions/InteractionInboxScreen.vue',
  'src/features/support/{ChatReportDialog,help/FeedbackForm}.vue',
]
const NOT_KEPT = [
  // A few words for the moment.
  'src/features/launch/room/screens/{BlessingSheet,creator/DominateForm}.vue',
  'src/features/share/ShareTitleEditor.vue',
  // It keeps nothing but in memory.
  'src/features/me/library-v1/form/LimitedText.vue',
]

// .vue files, for their templates. Of the other scripts only what oxlint can't check: it reads them faster.
export default [
  { ignores: ['dist/**', '.cache/**', 'node_modules/**', '**/*.{js,mjs,cjs}', '**/*.test.ts'] },
  {
    files: ['src/**/*.ts'],
    languageOptions: { parser },
    linterOptions: { reportUnusedDisableDirectives: 'off' },
    rules: { 'no-restricted-syntax': ['error', lookbehind, circle, statuses, compared] },
  },
  ...vue.configs['flat/essential'],
  {
    files: ['**/*.vue'],
    languageOptions: { parserOptions: { parser } },
    rules: {
      'no-restricted-syntax': ['error', lookbehind, circle, statuses, compared],
      'vue/no-restricted-syntax': ['error', ...IN_TEMPLATES],
      'vue/multi-word-component-names': 'off',
      'vue/no-undef-components': 'error',
      'vue/no-unused-refs': 'error',
      'vue/no-useless-template-attributes': 'error',
      'vue/no-template-target-blank': 'error',
      'vue/no-v-html': 'error',
      'vue/no-loss-of-precision': 'error',
      'vue/no-ref-object-reactivity-loss': 'error',
      'vue/no-duplicate-attr-inheritance': 'error',
      'vue/html-button-has-type': 'error',
      'vue/require-typed-ref': 'error',
      'vue/eqeqeq': ['error', 'always', { null: 'ignore' }],
    },
  },
  {
    files: GUESTS_PAGES,
    ignores: NOT_FOR_GUESTS,
    rules: { 'no-restricted-syntax': ['error', lookbehind, circle, statuses, compared, byHand] },
  },
  {
    files: ['src/**/*.vue'],
    ignores: [...KEPT, ...NOT_KEPT],
    rules: { 'vue/no-restricted-syntax': ['error', ...IN_TEMPLATES, unkept] },
  },
  { files: WITH_STATUSES, rules: { 'no-restricted-syntax': ['error', lookbehind, circle, byHand] } },
]
