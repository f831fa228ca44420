// The phone shell's native bridge. Before its first paint the page looks at the user agent alone, which a page can't
// change: for the whole phone layout, emulate an Android device of 390 × 780 in the browser's tools as well.
const vorlaneAndroid = { getPlatform: () => 'android' };

export type VorlaneAndroid = typeof vorlaneAndroid;

Object.assign(window, { vorlaneAndroid });
if (!navigator.userAgent.includes('Android')) {
  console.info('[android shell] The user agent is not a phone’s: emulate an Android device to see the phone layout.');
}
