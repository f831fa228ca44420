// The songs written for the demo: words with their translations, and who has which recording.

// How a service has a recording. 'free' needs nothing; the refusals carry the code that the player is told.
export type Offer =
  | 'free'
  | 'vip' // whole for members, a preview for others
  | 'low' // never better than 'standard'
  | 'paid_required'
  | 'login_required'
  | 'provider_limited'
  | 'copyright_unavailable'
  | 'url_unavailable'
  | 'no-key' // QQ: signed in, but without the right to streams
  | 'slow' // the sound starts after some seconds
  | 'stops' // the stream breaks off halfway
  | 'dead' // the address fails
  | 'lossless-dead' // only 'exhigh' and below play
  | 'copy' // NetEase serves another copy of the track
  | 'second-copy' // … whose first copy is broken
  | 'no-copy'; // … whose four copies are all broken

/**
 * Each name here needs an entry in `bands` in synth.ts, which is typed as a full Record over
 * Style. A new style therefore doesn't compile until it has patterns and instruments of its own.
 */
export type Style = 'ballad' | 'folk' | 'lofi' | 'synthwave' | 'house' | 'pop' | 'drift';

/**
 * One entry is one recording, not one title: 月光港 stands in the list twice under the same name,
 * once by 林渡 and once by 岑远, and again as live version, remix, backing track and cover version.
 * What tells them apart is the title together with the artist.
 */
export interface SongEntry {
  title: string;
  /**
   * A joint recording such as '林渡/Nova Quill' holds two names in one string, so a slash can't be
   * part of a single name. The empty string occurs too, for the untitled piece near the end of the
   * list.
   */
  artist: string; // several joined by '/'
  /**
   * It may be left out, as for 三十秒日落, or be an empty string, as for the untitled piece. Code that
   * reads it has to cope with both.
   */
  album?: string;
  /**
   * Scene and seed are parted by a colon: 'sea:4' is the scene 'sea' with seed 4. Entries that
   * repeat the same pair, as the versions of 月光港 mostly do through `tides`, ask for the same
   * picture.
   */
  cover?: string; // scene and seed, as covers.ts draws them; '' for none
  style: Style;
  /**
   * Left out for many songs, among them nearly all that are built on `side`. Where a piece has to
   * keep to a given length or flow into its neighbour, the tempo is written down, as in 三十秒日落 and
   * the four movements of 四季回环.
   */
  bpm?: number;
  /**
   * The compiler doesn't check this key, since `words` accepts every string. 'return' is a valid
   * key although it isn't in the literal below: it's added by an assignment after `owners`.
   */
  words?: string; // key in `words`
  /**
   * 'instrumental' reaches further than the lyric answers: Player reads it as well and doesn't
   * sing, so bars whose section has lines may get a solo instead. That's how the backing track of
   * 月光港 can keep `words: 'harbour'` and with it the same sections as the sung recording. The other
   * values have no effect on the singing in synth.ts.
   */
  lyrics?: 'lines' | 'untranslated' | 'instrumental' | 'none'; // what the services know of the words, if not everything
  nameless?: boolean; // its artists come without ids
  /**
   * Written as name and bars, parted by commas. The one entry that uses it has 'intro 2, chorus 8,
   * outro 2', which makes 12 bars; with four beats to the bar that's 48 beats, and at 96 beats a
   * minute they last the 30 seconds that the title promises.
   */
  form?: string; // sections with their bars, where no words give them
  /**
   * Movements count from 0, so the four parts of 四季回环 are 0 to 3. Only the last one carries a
   * silence. Since they are cuts from one piece, they must agree in style and tempo, which is why
   * those fields come from `loop` and not from the single entries.
   */
  suite?: { movement: number; silence?: number }; // a cut out of one continuous piece
  /**
   * Offers are set for each service on its own, so one song can be refused at one place and free
   * at another, as 版权之外 is at NetEase and Kugou. A service that isn't named has no offer at all;
   * note that answer() in streams.ts reads a missing offer as 'free', so leaving a service out is
   * not a way to refuse a stream there.
   */
  on: Partial<Record<'netease' | 'qq' | 'kugou' | 'qishui' | 'spotify', Offer>>;
}

/**
 * 'as const' keeps each value as the literal 'free'; without it the type would widen to string and
 * no longer fit Offer. Several songs share this one object, so a change here changes the offers of
 * each of them.
 */
const everywhere = { netease: 'free', qq: 'free', kugou: 'free', qishui: 'free', spotify: 'free' } as const;

// Sections begin with '#': a name and, without lines, the bars. A named section without both repeats the earlier one.
export const words: Record<string, string> = {
  harbour: `
# intro 4
# verse
港口的灯把海水叫醒|The harbour lights are waking up the water
你的船还停在旧日历里|Your boat still lies inside an old calendar
风数着桅杆 数到第七根|The wind counts masts and stops at number seven
忘了自己要往哪里去|And then forgets which way it meant to blow
# verse
我把信折成白色的鸟|I fold my letter to a small white bird
翅膀上写满没寄的地址|Its wings are full of places never sent to
潮水来时 它轻轻一跳|It gives a little hop when the tide comes in
就学会了你的名字|And that is how it learns to say your name
# chorus
月光港 月光港|Moonlight harbour, moonlight harbour
让晚归的人都有岸|Let all who come home late still find a shore
我站在浪花最亮的地方|I stand out where the breaking waves are brightest
替你把夜色慢慢点燃|And slowly set the night alight for you
# break 4
# verse
灯塔转身 像谁在点头|The lighthouse turns as if somebody nodded
云把星星一颗颗藏好|The clouds are putting star by star away
如果明天没有什么要走|If there is nothing that must leave tomorrow
我们就陪大海变老|We'll stay and watch the ocean growing old
# chorus
# bridge
别怕黑 黑是还没讲完的故事|Don't fear the dark: it's just a tale unfinished
别怕远 远是走得更慢的拥抱|Don't fear the distance: it's a slower embrace
# chorus
# outro 4`,

  wind: `
# intro 2
# verse
晚风敲门 没带一把伞|The evening wind came knocking, no umbrella
口袋里装着半座城的雨|With half a city's rain inside its pockets
你说窗外的树又高了一寸|You say the tree outside has grown an inch
我说 是夜晚低了下去|I say it is the night that has come down
# chorus
来信收到了 字迹有点湿|Your letter came, the writing slightly wet
每一个句号都像小小的月亮|And every full stop is a little moon
回信写好了 只有一行字|My answer's written, only one line long
今晚的风 借你乘凉|Tonight's wind is yours to cool yourself
# verse
抽屉深处还有一个夏天|There's still a summer deep inside the drawer
蝉声折得整整齐齐|The song of the cicadas neatly folded
等你回来 我们慢慢拆开|When you are back, we'll open it up slowly
一页一页 都不许着急|Page after page, and no one is to hurry
# chorus
# outro 2`,

  neon: `
# intro 8
# verse
末班车驶过没有名字的站|The last train passes stations without names
霓虹把雨水染成果汁|The neon turns the rain to juice
我们坐在倒退的窗边|We sit beside a window running backwards
看整座城市慢慢融化|And watch the city slowly melt away
# chorus
慢一点 再慢一点|Slow it down, a little slower
让红灯多亮一个世纪|Let the red light burn another century
慢一点 再慢一点|Slow it down, a little slower
终点是还没想好的你|The terminus is you, still undecided
# break 8
# verse
广播里的人忘了报时|The voice on the radio forgot the hour
便利店的光替月亮值班|The corner shop is standing in for the moon
你的耳机漏出一点心事|Your headphones leak a little of your secret
刚好是我会唱的那一段|Just the part of it that I can sing
# chorus
# chorus
# outro 8`,

  garden: `
# intro 4
# verse
她在阳台种一小块春天|She plants a little square of spring on her balcony
每天浇三勺温柔的水|And waters it with three spoons of kindness a day
种子问她 什么叫明天|What is tomorrow, one of the seeds is asking
她说就是 你开花的那一天|She says: it is the day on which you bloom
# chorus
种花的人从不赶路|Who grows flowers is never in a hurry
她知道慢的东西会发光|She knows that slow things shine
种花的人从不认输|Who grows flowers never gives up
冬天只是泥土在练习合唱|Winter is just the soil rehearsing for the choir
# verse
邻居的猫来借一片影子|The neighbour's cat comes by to borrow shade
蝴蝶留下一张便条|A butterfly has left a little note
说风很好 花也认识字|It says the wind is fine, and flowers can read
今晚月亮会早一点到|Tonight the moon is coming somewhat early
# chorus
# outro 4`,

  boats: `
# intro 4
# verse
I folded up the morning news|我把清晨的报纸折起
And set it on the rain|放进雨水里
It sailed between your winter shoes|它从你冬天的鞋边驶过
And never came again|再没有回来
# verse
You drew a captain on the side|你在船舷画了一位船长
A hat, a crooked smile|一顶帽子 一个歪歪的笑
He waved at every turning tide|他向每一次潮汐挥手
For nearly half a mile|足足走了半里路
# chorus
Paper boats, oh paper boats|纸船啊 小小的纸船
Carry what we couldn't say|载走我们没能说出的话
Anything that's light enough floats|足够轻的东西都会漂起来
All the way, all the way|一路向前 一路向前
# break 4
# verse
And now the gutters run with gold|如今水沟里流着金光
The street lamps lean to see|路灯都弯下腰来看
A little fleet, a century old|一支小小的百年船队
Come sailing home to me|正向我驶回家来
# chorus
# outro 4`,

  elevator: `
# intro 8
# verse
Press the button for the sky|按下通往天空的按钮
Every floor's a different weather|每一层都有不同的天气
I was never scared of high|我从来不怕高
I was scared of not together|只怕我们不在一起
# chorus
Glass elevator, take us up|玻璃电梯 带我们上升
Over the lights, over the noise|越过灯火 越过喧哗
Glass elevator, fill my cup|玻璃电梯 斟满我的杯
Turn the whole city into a voice|让整座城市化作歌声
# break 8
# verse
Twenty-one and still we climb|二十一层 我们还在攀升
All the windows hum in chorus|所有的窗户一齐哼唱
We have left the ground behind|我们把地面留在身后
And the stars are right before us|而星星就在眼前
# chorus
# chorus
# outro 8`,

  slow: `
# intro 4
# verse
Coffee steam and window rain|咖啡的热气 窗上的雨
Nothing on the list today|今天的清单空空如也
Let the record play again|让唱片再转一圈
Let the afternoon just stay|让下午就这样留下
# chorus
Slow light, slow light|慢下来的光
Coming through the yellow leaves|穿过黄色的叶子
Slow light, all right|慢下来的光 没关系
Everything is where it needs|一切都在该在的地方
# break 4
# verse
Sleeping cat and open book|睡着的猫 翻开的书
Neither of them knows the ending|谁也不知道结局
One more page and one more look|再读一页 再看一眼
Time is only worth the spending|时间只有花掉才值得
# chorus
# outro 4`,

  station: `
# intro 4
# verse
始発のベルが霧をほどいて|首班车的铃声解开了雾
夜明けの駅に色がつく|黎明的车站有了颜色
きみの切符は折り目だらけ|你的车票满是折痕
何度も旅をやめたから|因为一次次放弃了旅行
# chorus
さよならじゃない おはようの歌|这不是再见 是早安的歌
線路の先で空がひらく|铁轨尽头 天空正在打开
小さな鞄に朝をつめて|把清晨装进小小的行囊
ぼくらは今 走りだす|我们现在出发奔跑
# break 4
# verse
ホームに残る昨日の雨が|站台上残留的昨日的雨
鏡になって雲を映す|变成镜子映出云朵
怖くないよと風が言った|风说 不用害怕
知らない町も待っている|陌生的城市也在等你
# chorus
# bridge
止まった時計も 朝日を浴びて|停住的时钟也沐浴着晨光
もう一度だけ 進みはじめる|再一次开始向前走
# chorus
# outro 4`,

  goldfish: `
# intro 2
# verse
金魚の尾びれが夏をゆらす|金鱼的尾鳍摇动夏天
浴衣の袖に灯がともる|浴衣的袖口亮起灯火
言えないことは氷にとけて|说不出的话融进冰里
甘いところだけ飲みほした|只把甜的部分喝完
# chorus
花火 花火 ひらいて消えて|烟花 烟花 绽放又消失
まぶたの裏に庭ができる|在眼睑后面长成花园
花火 花火 名前を呼んで|烟花 烟花 呼唤名字
夜空がすこし近くなる|夜空便近了一点
# break 4
# chorus
# outro 2`,

  dawn: `
# intro 4
# verse
새벽 정원에 이슬이 켜지고|黎明的花园里露珠亮起
잠든 꽃들이 숨을 고른다|沉睡的花朵调匀呼吸
너의 이름을 흙에 심으면|把你的名字种进泥土
봄이 먼저 대답을 한다|春天会先回答
# chorus
천천히 와도 괜찮아|慢慢来也没关系
햇살은 늦는 법이 없으니까|因为阳光从不迟到
조금 울어도 괜찮아|哭一会儿也没关系
비도 꽃에겐 노래니까|雨对花来说也是歌
# break 4
# verse
담장 너머로 바람이 걷고|风在围墙外散步
나비 한 마리 편지를 읽는다|一只蝴蝶读着信
어제의 밤은 뿌리가 되어|昨天的夜变成根
오늘의 나를 밀어 올린다|把今天的我向上托起
# chorus
# outro 4`,

  snow: `
# intro 8
# verse
첫눈이 오는 주파수에|在初雪降临的频率上
라디오를 맞춰 놓았어|我调好了收音机
하얀 소음이 춤을 추면|当白噪音开始跳舞
도시가 전부 조용해져|整座城市都安静下来
# chorus
들리니 들리니 이 겨울의 심장|听见了吗 听见了吗 这冬天的心跳
반짝이는 숨 위로 우리가 달려|我们奔跑在闪亮的呼吸之上
들리니 들리니 멈추지 않는 빛|听见了吗 听见了吗 不停歇的光
눈송이마다 노래가 들어 있어|每一片雪花里都有一首歌
# break 8
# chorus
# chorus
# outro 8`,

  mountain: `
# intro 24
# verse
走了很久 才听见第一声鸟鸣|I walked for long until I heard the first bird
原来山一直在等我安静|The mountain had been waiting for my silence
云从我的肩膀上面经过|The clouds are passing right across my shoulders
什么也没说 什么都说清|Saying nothing, making all things clear
# chorus
远山啊 远山|Far mountains, oh far mountains
你把天空折成了蓝色的信|You've folded up the sky to a blue letter
远山啊 远山|Far mountains, oh far mountains
我用一生 慢慢拆开去听|I'll take my life to open it and listen
# outro 8`,
};

// More than two hundred lines, every one with its translation: each thing goes back to each of its owners.
const things = [
  ['月光', 'the moonlight'],
  ['涛声', 'the sound of waves'],
  ['钥匙', 'the key'],
  ['灯火', 'the lamp'],
  ['名字', 'the name'],
  ['晚霞', 'the afterglow'],
  ['雨伞', 'the umbrella'],
  ['种子', 'the seed'],
  ['沉默', 'the silence'],
  ['歌声', 'the song'],
  ['地图', 'the map'],
  ['星星', 'the stars'],
  ['影子', 'the shadow'],
  ['清晨', 'the morning'],
  ['羽毛', 'the feather'],
];
/**
 * Fifteen things and fourteen owners give 15 × 14 = 210 different pairs, which is where the two
 * hundred lines come from. Adding or removing a pair here also changes the lines that archiveWords
 * picks, because its remainders are taken from these lengths.
 */
const owners = [
  ['海', 'the sea'],
  ['山', 'the hills'],
  ['风', 'the wind'],
  ['门', 'the door'],
  ['河流', 'the river'],
  ['夜晚', 'the night'],
  ['旅人', 'the traveller'],
  ['村庄', 'the village'],
  ['孩子', 'the child'],
  ['天空', 'the sky'],
  ['森林', 'the forest'],
  ['远方', 'the distance'],
  ['冬天', 'the winter'],
  ['我们', 'us'],
];
/**
 * The result has the shape of the lines in `words`, with the original before the bar and the
 * translation after it. The first thing and the first owner give '把月光还给海|Give the moonlight back
 * to the sea', which is also the title of the song that uses these words.
 */
const returned = (thing: string[], owner: string[]) =>
  `把${thing[0]}还给${owner[0]}|Give ${thing[1]} back to ${owner[1]}`;
// Each owner gets a section of fifteen lines. Owner number `index` starts with thing number
// `index` and wraps round, so the first section opens with the moonlight, the second with the
// sound of waves, and no two sections open alike. Every fourth section is a chorus: those of
// owners 3, 7 and 11. As each one brings lines of its own, none of them is taken as a repeat of an
// earlier section.
words.return = [
  '# intro 4',
  ...owners.flatMap((owner, index) => [
    index % 4 === 3 ? '# chorus' : '# verse',
    ...things.map((_, turn) => returned(things[(turn + index) % things.length], owner)),
  ]),
  '# outro 4',
].join('\n');

// Words for the archive's songs, put together from the same pairs.
export function archiveWords(seed: number): string {
  const line = (index: number) =>
    returned(things[(seed + index * 4) % things.length], owners[(seed * 3 + index * 5) % owners.length]);
  const stanza = (from: number) => [0, 1, 2, 3].map(index => line(from + index)).join('\n');
  // The second chorus has neither bars nor lines and so repeats the first one. A song therefore
  // has twelve different lines but sixteen sung ones. The text must keep the line breaks exactly
  // as they are, since a section is recognised by the '#' that begins its line.
  return `# intro 4\n# verse\n${stanza(0)}\n# chorus\n${stanza(4)}\n# break 4\n# verse\n${stanza(8)}\n# chorus\n# outro 4`;
}

/**
 * Entries spread this first and write their own fields after it, and the later field wins: the
 * live version replaces the album, the remix replaces artist and cover. Spread last, it would undo
 * those changes.
 */
const tides = { artist: '林渡', album: '潮汐来信', cover: 'sea:4' };
/**
 * The style needs 'as const' because this object has no declared type: a plain 'synthwave' would
 * widen to string and the entries below would no longer fit SongEntry.
 */
const loop = { artist: '北岸电台', album: '四季回环', cover: 'orbit:8', style: 'synthwave' as const, bpm: 112 };
/**
 * Holds neither cover nor tempo, so that its songs can each bring a cover of their own. They share
 * one artist and one album, which puts many offers with a flaw or a refusal next to each other on
 * a single record.
 */
const side = { artist: '岑远', album: '没有说完的城市', style: 'pop' as const };

/**
 * The same refusal or flaw often comes twice: once where another service has the song as 'free',
 * and once where no other service is named. 限量黑胶 and 只卖一次 are such a pair for 'paid_required'.
 * Keep both kinds when you add an offer, because only the first leaves another service to turn to.
 */
export const songbook: SongEntry[] = [
  // One recording that all services have, with everything that only looks like it
  { ...tides, title: '月光港', style: 'ballad', bpm: 84, words: 'harbour', on: everywhere },
  {
    ...tides,
    title: '月光港 (Live)',
    album: '潮汐来信 现场',
    style: 'folk',
    bpm: 78,
    words: 'harbour',
    on: { netease: 'free', qq: 'free' },
  },
  {
    ...tides,
    title: '月光港 (Nova Quill Remix)',
    artist: '林渡/Nova Quill',
    cover: 'ribbons:21',
    style: 'house',
    bpm: 122,
    words: 'harbour',
    on: { netease: 'free', kugou: 'free', spotify: 'free' },
  },
  {
    ...tides,
    title: '月光港（伴奏）',
    style: 'ballad',
    bpm: 84,
    words: 'harbour',
    lyrics: 'instrumental',
    on: { netease: 'free', qq: 'free' },
  },
  {
    title: '月光港（翻唱）',
    artist: '海盐信箱',
    album: '借来的歌',
    cover: 'lotus:5',
    style: 'lofi',
    bpm: 76,
    words: 'harbour',
    on: { netease: 'free', kugou: 'free' },
  },
  { ...side, title: '月光港', cover: 'city:14', bpm: 104, on: { netease: 'free', qq: 'free' } },

  // Songs with words
  {
    title: '晚风来信',
    artist: '苏晚舟/林渡',
    album: '晚风来信',
    cover: 'dunes:7',
    style: 'folk',
    bpm: 88,
    words: 'wind',
    on: { netease: 'free', qq: 'free' },
  },
  {
    title: '霓虹慢车',
    artist: '北岸电台',
    album: '末班电波',
    cover: 'city:2',
    style: 'synthwave',
    bpm: 108,
    words: 'neon',
    on: everywhere,
  },
  {
    title: '种花的人',
    artist: '苏晚舟',
    album: '晚风来信',
    cover: 'garden:4',
    style: 'folk',
    bpm: 96,
    words: 'garden',
    on: { netease: 'free', qq: 'free', kugou: 'free', qishui: 'free' },
  },
  {
    title: 'Paper Boats',
    artist: 'Marlow Finch',
    album: 'Half a Mile of Rain',
    cover: 'lotus:12',
    style: 'folk',
    bpm: 92,
    words: 'boats',
    on: { netease: 'free', qq: 'free', spotify: 'free' },
  },
  {
    title: 'Glass Elevator',
    artist: 'Nova Quill',
    album: 'Upper Floors',
    cover: 'ribbons:9',
    style: 'house',
    bpm: 124,
    words: 'elevator',
    on: everywhere,
  },
  {
    title: 'Slow Light',
    artist: 'The Paper Lanterns',
    album: 'Slow Light',
    cover: 'garden:31',
    style: 'lofi',
    bpm: 74,
    words: 'slow',
    on: { netease: 'free', qishui: 'free', spotify: 'free' },
  },
  {
    title: '夜明けの駅',
    artist: '月見里葉',
    album: '始発',
    cover: 'ridges:6',
    style: 'pop',
    bpm: 126,
    words: 'station',
    on: { netease: 'free', qq: 'free', spotify: 'free' },
  },
  {
    title: '金魚と花火',
    artist: '月見里葉',
    album: '始発',
    cover: 'fireworks:3',
    style: 'lofi',
    bpm: 82,
    words: 'goldfish',
    on: { netease: 'free', qq: 'free', kugou: 'free' },
  },
  {
    title: '새벽 정원',
    artist: '서윤',
    album: '새벽 정원',
    cover: 'garden:17',
    style: 'ballad',
    bpm: 80,
    words: 'dawn',
    on: { netease: 'free', qishui: 'free', spotify: 'free' },
  },
  {
    title: '첫눈의 주파수',
    artist: '서윤',
    album: '새벽 정원',
    cover: 'aurora:5',
    style: 'house',
    bpm: 126,
    words: 'snow',
    on: { netease: 'free', qq: 'free', kugou: 'free', spotify: 'free' },
  },
  {
    title: '把月光还给海',
    artist: '岑远',
    album: '归还清单',
    cover: 'sea:11',
    style: 'pop',
    bpm: 168,
    words: 'return',
    on: { netease: 'free', qq: 'free', kugou: 'free' },
  },
  {
    title: '远山',
    artist: '海盐信箱',
    album: '山的回信',
    cover: 'ridges:2',
    style: 'drift',
    bpm: 72,
    words: 'mountain',
    lyrics: 'lines',
    on: { netease: 'free', qq: 'free', kugou: 'free' },
  },

  // Without words
  {
    title: '雪落无声',
    artist: '沈拾音',
    album: '黑白键上的冬天',
    cover: 'aurora:9',
    style: 'ballad',
    bpm: 66,
    lyrics: 'instrumental',
    on: everywhere,
  },
  {
    title: '深海灯塔',
    artist: '沈拾音',
    album: '黑白键上的冬天',
    cover: 'sea:20',
    style: 'drift',
    bpm: 70,
    lyrics: 'none',
    on: { netease: 'free', qishui: 'free' },
  },
  {
    title: '三十秒日落',
    artist: '沈拾音',
    cover: 'dunes:3',
    style: 'lofi',
    bpm: 96,
    form: 'intro 2, chorus 8, outro 2',
    lyrics: 'instrumental',
    on: { netease: 'free' },
  },

  // Four movements that flow into each other; the third has no stream at NetEase, the last ends in silence
  { ...loop, title: '春汛', suite: { movement: 0 }, on: { netease: 'free', qq: 'free', spotify: 'free' } },
  { ...loop, title: '长夏', suite: { movement: 1 }, on: { netease: 'free', qq: 'free', spotify: 'free' } },
  {
    ...loop,
    title: '落叶调频',
    suite: { movement: 2 },
    on: { netease: 'copyright_unavailable', qq: 'free', spotify: 'free' },
  },
  {
    ...loop,
    title: '冬眠',
    suite: { movement: 3, silence: 6 },
    on: { netease: 'free', qq: 'free', spotify: 'free' },
  },

  // Members' songs and refusals, with and without a twin elsewhere
  {
    title: '金色剧场',
    artist: '岑远',
    album: '归还清单',
    cover: 'orbit:2',
    style: 'pop',
    on: { netease: 'vip', qq: 'vip', kugou: 'vip', qishui: 'vip' },
  },
  { title: '包厢里的雨', artist: '岑远', album: '归还清单', cover: 'city:33', style: 'lofi', on: { netease: 'vip' } },
  { ...side, title: '限量黑胶', cover: 'orbit:15', on: { netease: 'paid_required', qq: 'free' } },
  { ...side, title: '只卖一次', cover: 'orbit:16', on: { netease: 'paid_required' } },
  { ...side, title: '版权之外', cover: 'ribbons:4', on: { netease: 'copyright_unavailable', kugou: 'free' } },
  { ...side, title: '下架的夏天', cover: 'dunes:12', on: { netease: 'copyright_unavailable' } },
  { ...side, title: '空白频道', cover: 'ribbons:6', on: { netease: 'url_unavailable', qq: 'free' } },
  { ...side, title: '无人接听', cover: 'city:8', on: { netease: 'url_unavailable' } },
  { ...side, title: '请先敲门', cover: 'ribbons:30', on: { qq: 'login_required', netease: 'free' } },
  { ...side, title: '门后的钢琴', cover: 'lotus:8', on: { qq: 'login_required' } },
  { ...side, title: '没带钥匙', cover: 'city:19', on: { qq: 'no-key', netease: 'free' } },
  { ...side, title: '汽水不加冰', cover: 'fireworks:8', on: { qishui: 'provider_limited', netease: 'free' } },
  { ...side, title: '气泡失踪案', cover: 'fireworks:10', on: { qishui: 'provider_limited' } },
  { ...side, title: 'Borrowed Satellite', cover: 'orbit:23', on: { spotify: 'provider_limited', qq: 'free' } },
  { ...side, title: 'Nobody Streams Here', cover: 'orbit:24', on: { spotify: 'provider_limited' } },

  // Streams with a flaw
  { ...side, title: '断桥', cover: 'ridges:14', on: { netease: 'stops', qq: 'free' } },
  { ...side, title: '慢递', cover: 'dunes:20', on: { netease: 'slow' } },
  { ...side, title: '旧磁带', cover: 'ribbons:12', on: { netease: 'dead', kugou: 'free' } },
  { ...side, title: '无损的谎', cover: 'ribbons:14', on: { qq: 'lossless-dead' } },
  { ...side, title: '标准音质', cover: 'lotus:20', on: { netease: 'low' } },
  { ...side, title: '替身', cover: 'city:27', on: { netease: 'copy' } },
  { ...side, title: '第二替身', cover: 'city:28', on: { netease: 'second-copy' } },
  { ...side, title: '四个影子', cover: 'city:29', on: { netease: 'no-copy' } },

  // Awkward texts
  {
    title: 'Salt & "Honey" <Night Mix>',
    artist: 'Finch & "Wren" <Duo>',
    album: 'B-Sides & <Rarities>',
    cover: 'fireworks:14',
    style: 'house',
    on: { netease: 'free', qq: 'free' },
  },
  {
    title:
      '在一个没有人记得日期的星期三下午四点零七分我终于决定把所有没有寄出的明信片都贴在窗户上让路过的云慢慢地读给还没有醒来的城市听',
    artist: '很长很长很长的名字乐队与他们在全国各地巡演时认识的朋友们',
    album: '一张因为标题太长而没有办法印在书脊上的专辑（二十周年纪念重制豪华版）',
    cover: 'garden:40',
    style: 'pop',
    on: { netease: 'free' },
  },
  { title: '[无题] (Untitled)', artist: '', album: '', cover: 'ribbons:40', style: 'drift', on: { netease: 'free' } },
  {
    title: '没有封面的歌',
    artist: '沈拾音',
    cover: '',
    style: 'folk',
    nameless: true,
    on: { netease: 'free', qq: 'free' },
  },
];
