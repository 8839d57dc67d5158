/** What `npm run bench` allows. A new line gets its first good value and a quarter more. */
export const LIMITS = {
  /**
   * Script asked for up to the first page and to the first video, compressed; just above what it is. `npm test` checks both.
   * A higher value means that something was put into the start that can come after it: see "What is loaded when" in `docs/`.
   */
  firstPageKilobytes: 157,
  firstVideoKilobytes: 156,
  /** From start to the first page, against a bare Vue page. The feed stands below it and has begun to load. */
  startRatio: 5.2,
  /** Opening a page over the feed, against swapping a bare component. */
  openPageRatio: 6.8,
  /** Script heap with 200 opened and closed pages, against 20. */
  heapRatio: 1.1,
  /** The longest task on the main thread while a sheet opens. */
  longestTaskMs: 50,
  /** The page's work while a thousand comments are scrolled, against a bare list of as many rows. */
  commentScrollRatio: 2.1,
  /** From a wish for a chapter of 20,000 characters to its pages, against its text in a bare element with columns. */
  chapterRatio: 1.3,
  /** Times that the browser lays something out while a page is dragged and turned. */
  turnLayouts: 0,
  /** From a tap to the text of a story that was read just now, while its chapters take 3 s, against at once. */
  reopeningRatio: 1.2,
  /** Pieces of a reply, and keys in the field: a talk of a thousand messages against a short and an empty one. */
  longTalkPieceRatio: 3.7,
  longTalkKeyRatio: 1.5,
  /** From a swipe to the first frame, prepared against unprepared. */
  preparedFrameRatio: 0.33,
  /** From a swipe to the first frame of an unprepared video, against a bare video element. */
  firstFrameRatio: 1.3,
  /** Frame times while cards are swiped, against those of a bare page that moves two videos: the 95th percentile. */
  frameTimeRatio: 1.3,
  /** Script that a swipe takes in a feed of three hundred cards, against one of ten. */
  swipeScriptRatio: 1.3,
  /** Memory of the whole browser with a hundred watched videos, against twenty. */
  videoMemoryRatio: 1.2,
  /** From start to the first frame of the feed, against a bare page with that video. */
  feedStartRatio: 1.8,
  /** The same for somebody who is signed in, against a guest. */
  signedInStartRatio: 1.4,
  /** From a tap on a card to the first frame of its episode, prepared against unprepared. */
  openEpisodeRatio: 0.95,
  /** From a tap on the create tab to the words of a known chat, with answers three seconds late against none. */
  heldChatRatio: 1.2,
  /** From a tap on the messages tab after a restart to its rows, with answers three seconds late against none. */
  heldMessagesRatio: 1.2,
  /** From a tap on the me tab after a restart to its first card, with answers three seconds late against none. */
  heldMineRatio: 1.2,
  /** Script of 200 scroll events among two hundred stories, against twenty. */
  mineScrollRatio: 1.3,
  /** The first layout of two hundred stories, against one that lays out also those that nobody sees. */
  mineLayoutRatio: 0.3,
  /** Changes on a thread's page while it asks for new messages and there are none. */
  quietPollChanges: 0,
  /** From a tap on a person who was found to their name and works: they were read ahead. */
  heldProfileRatio: 1.2,
  /** From a tap on "share" to its panel, with answers three seconds late against none. */
  heldShareRatio: 1.5,
  /** From the announcement of a message's first sentence to its sound, against a bare audio element. */
  firstSentenceRatio: 1.5,
  /** The pause before its next sentence, against the same. */
  nextSentenceRatio: 0.5,
  /** From a tap on record to the first level, against a bare microphone. */
  firstLevelRatio: 1.5,
  /** The longest task while a story of three minutes is kept and uploaded, against decoding its sound once. */
  storingRatio: 1,
  /** Memory of the whole browser after twenty changes of chat, against five. */
  chatMemoryRatio: 1.2,
  /** From a tap on "continue" to the first picture that can be chosen, with forty assets against four. */
  promoOpeningRatio: 2,
  /** Memory of the whole browser after sixty candidates were looked at, against ten. */
  promoMemoryRatio: 1.3,
  /** Frames of a premiere's film while 20 things happen in a second, against the film alone: the 95th percentile. */
  livelyFilmRatio: 1.1,
  /** The page's work while 200 events come after 5,000, against after 50, and script memory after 5,000 against 500. */
  lateEventRatio: 1.3,
  eveningHeapRatio: 1.2,
  /** From a late guest's first picture to the danmaku of now. */
  lateGuestSeconds: 2,
  /** From a tap on a ticket to the lobby's first picture, with each of its three answers held for a second, against those. */
  lobbyRatio: 1.1,
  /** The longest task while it opens, with the headphones that turn against without them. */
  headphonesRatio: 1.2,
} as const
