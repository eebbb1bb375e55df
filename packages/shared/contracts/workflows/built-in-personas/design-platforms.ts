/** The platforms that have a design persona, each with the defaults that hold when no other source speaks. */

export interface PlatformGuide {
  /**
   * The id under which the platform's persona appears in the catalogue. It must differ from the
   * ids of the other personas there: design personas are merged last, so one with an id already in
   * use would silently take that persona's place. It is also not the table's key: `ios-iphone` is
   * the key, `design-ios-iphone` the id.
   */
  personaId: string;
  /**
   * The catalogue's test expects persona names that end in this text, such as "Design · Mobile
   * Web" for "Mobile Web", so a new wording here has to agree with that list.
   */
  label: string;
  /**
   * Kept apart from the label because neither follows from the other: "Web" becomes the longer
   * "Web (desktop browser)", "iOS iPhone" the shorter "iPhone", and for Android the two are the
   * same.
   */
  surface: string;
  /**
   * Names the guidelines together with their level or the system version they apply to. The
   * defaults below spell out their own figures, so changing this text alone leaves those figures
   * as they were, and the two have to be revised together. The two web platforms share one value
   * and need the same change.
   */
  guidelines: string;
  /**
   * Each entry opens with its topic and a colon. The five platforms share seven topics in the same
   * order, from Frames to Accessibility, and Web adds Forms at the end. The type asks merely for
   * texts, so a topic left out still compiles. Lengths are in the platform's own unit (CSS px, pt
   * or dp), so a figure cannot be copied from one platform to another as it stands. Frames and
   * layout classes belong together: on Web, 1440 px is wide and 1024 px falls in the medium class,
   * which runs from 768 to below 1200; on Android, 412 dp is compact and 1280 dp expanded.
   */
  defaults: string[];
}

/**
 * `satisfies` checks each entry against `PlatformGuide` yet keeps the five keys in the type, so a
 * lookup with a mistyped key fails to compile. Annotating the constant as a `Record<string,
 * PlatformGuide>` would accept such a key. The entries stand in the order in which the catalogue's
 * test lists the design personas. Object keys like these are read back in the order written,
 * whereas a key that looks like a whole number would jump to the front. Nothing here is frozen:
 * importers share the same objects and lists, and a change made by one is seen by the others.
 */
export const designPlatforms = {
  web: {
    personaId: 'design-web',
    label: 'Web',
    surface: 'Web (desktop browser)',
    guidelines: 'WCAG 2.2 level AA',
    defaults: [
      'Frames: 1440 × 900 CSS px as the main frame, and 1024 × 768 wherever the layout changes.',
      'Layout classes: wide from 1200 px, medium from 768 px, narrow below. Content reflows at 320 px without scrolling in two directions.',
      'Contrast: at least 4.5:1 for text, and 3:1 for large text (24 px, or 18.66 px bold), icons, control boundaries and focus indicators.',
      'Target size: at least 24 × 24 CSS px, or spaced so that a 24 px circle around each target meets no other.',
      'Text size: 16 px body text, which can be enlarged to 200% and take wider spacing without loss of content.',
      'Input: everything works by keyboard in a logical order, with a visible focus that sticky content never hides. Dragging has a single-pointer alternative, and nothing is offered on hover alone.',
      'Accessibility: give pages headings and landmarks, fields visible labels and icons names. Describe errors in text beside the field. Never carry meaning by colour alone, and respect reduced motion.',
      'Forms: never ask twice for the same information, and allow pasting and password managers at sign-in. Confirm what cannot be undone.',
    ],
  },
  'mobile-web': {
    personaId: 'design-mobile-web',
    label: 'Mobile Web',
    surface: 'Mobile Web (phone browser)',
    guidelines: 'WCAG 2.2 level AA',
    defaults: [
      'Frames: 390 × 844 CSS px as the main frame, and 360 × 800 wherever space is tight. Leave room for the browser’s bars, the safe areas and the on-screen keyboard.',
      'Layout classes: one column below 600 px, in both orientations. Content reflows at 320 px without scrolling in two directions.',
      'Contrast: at least 4.5:1 for text, and 3:1 for large text (24 px, or 18.66 px bold), icons, control boundaries and focus indicators.',
      'Target size: 44 × 44 CSS px for main controls, and never less than 24 × 24.',
      'Text size: 16 px for body text and fields, which can be enlarged to 200%. Never disable pinch zoom, and let labels wrap so that none of their text is cut off.',
      'Input: design for touch, with main actions in reach of the thumb and the right keyboard for each field. Swiping and dragging have a single-tap alternative, and nothing depends on hover.',
      'Accessibility: give fields visible labels and icons names, keep a logical reading order, and let no sticky bar hide the focus. Describe errors in text beside the field. Never carry meaning by colour alone, and respect reduced motion.',
    ],
  },
  'ios-iphone': {
    personaId: 'design-ios-iphone',
    label: 'iOS iPhone',
    surface: 'iPhone',
    guidelines: 'Apple Human Interface Guidelines for iOS 27',
    defaults: [
      'Frames: 402 × 874 pt as the main frame, and 375 × 667 wherever space is tight. Keep content within the safe areas, clear of the status bar and the home indicator.',
      'Layout classes: compact width and regular height in portrait, compact height in landscape. Use a tab bar for top-level areas, a navigation stack for depth and sheets for short tasks.',
      'Contrast: at least 4.5:1 for text up to 17 pt, and 3:1 for larger or bold text, in both the light and the dark appearance.',
      'Target size: 44 × 44 pt, with enough space between controls to prevent a wrong tap.',
      'Text size: the system text styles, with 17 pt body text and nothing below 11 pt. Layouts follow Dynamic Type up to the accessibility sizes.',
      'Input: design for one-handed touch. Keep the system gestures, the swipe back among them, and give every custom gesture a visible alternative. Keep the focused field above the keyboard.',
      'Accessibility: give every control a VoiceOver label and a logical order. Never carry meaning by colour alone, and respect Reduce Motion, Reduce Transparency and Increase Contrast.',
    ],
  },
  'ios-ipad': {
    personaId: 'design-ios-ipad',
    label: 'iOS iPad',
    surface: 'iPad',
    guidelines: 'Apple Human Interface Guidelines for iPadOS 27',
    defaults: [
      'Frames: 1180 × 820 pt in landscape as the main frame, 820 × 1180 in portrait, and one narrow window. Keep content within the safe areas and clear of the window controls.',
      'Layout classes: regular width in a large window and compact width in a narrow one. Windows resize freely, so show how sidebars and split views collapse. Use the extra space for content, and do not stretch a phone layout.',
      'Contrast: at least 4.5:1 for text up to 17 pt, and 3:1 for larger or bold text, in both the light and the dark appearance.',
      'Target size: 44 × 44 pt, with enough space between controls to prevent a wrong tap.',
      'Text size: the system text styles, with 17 pt body text and nothing below 11 pt. Layouts follow Dynamic Type up to the accessibility sizes.',
      'Input: everything works by touch. Support the pointer, keyboard shortcuts, the menu bar and drag and drop as well, and Apple Pencil where it helps.',
      'Accessibility: give every control a VoiceOver label and a logical focus order. Never carry meaning by colour alone, and respect Reduce Motion, Reduce Transparency and Increase Contrast.',
    ],
  },
  android: {
    personaId: 'design-android',
    label: 'Android',
    surface: 'Android',
    guidelines: 'Material 3 for Android 17',
    defaults: [
      'Frames: 412 × 915 dp as the main frame, and 1280 × 800 wherever the layout changes on a large screen. Draw edge to edge and keep controls clear of the system bars, cutouts and keyboard.',
      'Layout classes: compact below 600 dp, medium from 600 dp, expanded from 840 dp. Use a navigation bar when compact and a navigation rail when wider, and never lock the orientation.',
      'Contrast: at least 4.5:1 for text, and 3:1 for large text, icons and control boundaries, in both the light and the dark theme. Use the colour roles, so that dynamic colour keeps these ratios.',
      'Target size: at least 48 × 48 dp, with 8 dp between targets, even where the icon is smaller.',
      'Text size: the Material type scale in sp, with body text of 14 to 16 sp. Layouts hold at a font scale of 200%.',
      'Input: design for touch, and support keyboard and mouse on large screens. Keep the system gestures and predictive back, and give every custom gesture a visible alternative.',
      'Accessibility: give every control a TalkBack label and a logical order. Never carry meaning by colour alone, and respect the setting that removes animations.',
    ],
  },
} satisfies Record<string, PlatformGuide>;
