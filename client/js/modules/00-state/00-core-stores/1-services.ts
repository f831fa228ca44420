// The five music services: their keys, and what they're called.

/** How the program, the backend and stored records name a service. */
type ServiceKey = 'netease' | 'qq' | 'kugou' | 'qishui' | 'spotify';

/** The forms of a service's name, by where they're seen. */
interface ServiceNames {
  /** Where there's room for two letters. */
  tag: string;
  /** In full: for accounts, in the search, as a song's source. */
  name: string;
  /** In notices, and before a noun, like "评论". */
  notice: string;
  /** In the menu of the current song's sources, and when one gives a lower quality. */
  menu: string;
  /** In the recommendation centre. */
  centre: string;
}

/** In the order in which they stand until the user changes it. */
const ACCOUNT_PROVIDER_KEYS: ServiceKey[] = ['netease', 'qq', 'kugou', 'qishui', 'spotify'];

/** What users read. `ServiceNames` says which form belongs where. */
const SERVICE_NAMES: Record<ServiceKey, ServiceNames> = {
  netease: { tag: 'NE', name: '网易云音乐', notice: '网易云', menu: '网易云', centre: '网易云' },
  qq: { tag: 'QQ', name: 'QQ 音乐', notice: 'QQ 音乐', menu: 'QQ音乐', centre: 'QQ 音乐' },
  kugou: { tag: 'KG', name: '酷狗音乐', notice: '酷狗音乐', menu: '酷狗', centre: '酷狗音乐' },
  qishui: { tag: 'QS', name: '汽水音乐', notice: '汽水音乐', menu: '汽水', centre: '汽水' },
  spotify: { tag: 'SP', name: 'Spotify', notice: 'Spotify', menu: 'Spotify', centre: 'Spotify' },
};

/** False for "song", "podcast" and "local", which stand in the same places as a key. */
function isServiceKey(value: unknown): value is ServiceKey {
  return ACCOUNT_PROVIDER_KEYS.some(key => key === value);
}

/** The key that a text from outside stands for. Whatever isn't one counts as NetEase. */
function normalizeAccountProviderKey(provider: unknown): ServiceKey {
  return isServiceKey(provider) ? provider : 'netease';
}
