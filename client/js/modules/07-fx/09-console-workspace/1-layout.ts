// Where each control of the console stands: six tabs with their groups, and the words that find it.

/** A control of the console, as the layout names it. */
interface FxConsoleItem {
  /**
   * A bare string is an element's id, written without a "#", as in 'preset-grid'. A control that
   * is named by its class needs the object form: { selector: '.fx-actions' }, not '.fx-actions',
   * which by its type would count as an id. The layout below uses those two forms; the third, with
   * the element itself, suits a control that has no entry there. Each ref stands in the layout
   * once, so a control has one place in the console; moving it means moving its entry, not copying
   * it.
   */
  ref: FxConsoleRef;
  /**
   * Written out in the layout for most kinds of control, but taken from FX_SLIDERS for those
   * entered through fxConsoleSlider. It can't serve as a key, since a group may bear the same
   * title as a control in it: '桌面歌词' names both the group and its switch t-desktopLyrics. The ref
   * is what tells controls apart.
   */
  title: string;
  /** Further search words. */
  aliases: string;
  /** Whether presses on it can be undone. */
  history: boolean;
}

/** An element's id, a selector, or the element itself. */
type FxConsoleRef = string | { selector: string } | { element: HTMLElement };

/**
 * One block of controls within a tab. The order of groups in a tab and of items in a group is just
 * the order in which the layout writes them; no field holds a position, so reordering means moving
 * the literal. The same shape serves FX_CONSOLE_OTHER_GROUP, which belongs to no tab in the layout
 * and starts without items.
 */
interface FxConsoleGroup {
  /**
   * Unique within its tab but not across the console: 'colors' is a group of both interface and
   * lyrics, and 'display' of both lyrics and shelf. Whatever remembers or looks up a group across
   * tabs therefore needs the tab's key as well, for instance lyrics with colors. A group's key may
   * also equal a tab's, as 'motion' does inside lyrics. No group in the layout uses 'other', which
   * leaves that key to the group for the remaining controls.
   */
  key: string;
  /**
   * Text for the reader, with no part in telling groups apart; that is the key's work. Rewording
   * it leaves the keys, and so the structure of the layout, as they are.
   */
  title: string;
  /**
   * The type lets a group go without one, so code that reads it has to cope with undefined, even
   * though each group written here, the one for other settings included, brings a hint.
   */
  hint?: string;
  /**
   * Set to true on the first group of each tab and left out on the others, where it reads as
   * undefined and so counts as false in a condition. In lyrics, for example, 'display' has it
   * while 'colors', 'type', 'motion' and 'desktop' don't. A new group placed at the head of a tab
   * doesn't take the flag over by its position; it has to be moved by hand.
   */
  open?: boolean;
  /**
   * May be empty, as it is at first in FX_CONSOLE_OTHER_GROUP, so no reader may count on a first
   * item. The arrays are built once and belong to constants shared by all code that reads them: an
   * item pushed into one stays there for later readers, and adding the same control twice would
   * list it twice.
   */
  items: FxConsoleItem[];
}

/**
 * A tab as such has just a name; its groups lie apart, in the entry of FX_CONSOLE_LAYOUT with the
 * same key. Keeping the two apart lets the row of tabs be read without going through the controls.
 */
interface FxConsoleTab {
  /**
   * Joins the tab to its entry in FX_CONSOLE_LAYOUT. Both sides are plain strings, so the type
   * checker doesn't notice when they differ: a tab with the key 'sound' and no entry of that key
   * would compile and have no groups. Each key stands once in either list.
   */
  key: string;
  /**
   * Can be reworded freely as far as the layout goes, because the join runs over the key: 'motion'
   * finds its groups whether its label says '动效' or something else.
   */
  label: string;
}

/**
 * Both lists name the same six keys in the same order, home first and system last. A new tab needs
 * an entry here and one in FX_CONSOLE_LAYOUT; a renamed key has to change in both.
 */
const FX_CONSOLE_TABS: FxConsoleTab[] = [
  { key: 'home', label: '常用' },
  { key: 'interface', label: '界面' },
  { key: 'lyrics', label: '歌词' },
  { key: 'motion', label: '动效' },
  { key: 'shelf', label: '歌单架' },
  { key: 'system', label: '系统' },
];

/**
 * Built once, when the script runs. The two helpers are function declarations, so they can be
 * called here although they stand further down, but FX_SLIDERS must already be filled, because
 * each fxConsoleSlider call reads its caption at once. The page's elements needn't exist yet: refs
 * are just names here, and nothing is looked up. A final false marks controls whose presses can't
 * be undone, such as 'cache-storage-panel', '.memory-action-row' and 'bg-media-preview'.
 */
const FX_CONSOLE_LAYOUT: { key: string; groups: FxConsoleGroup[] }[] = [
  {
    key: 'home',
    groups: [
      {
        key: 'presets',
        title: '视觉预设',
        hint: '先选整体风格，再进入细节调整',
        open: true,
        items: [fxConsoleItem('preset-grid', '视觉预设', '风格 场景 Nadri 安魂 音域 星河 唱片 星球 滚筒 虚空')],
      },
      {
        key: 'archives',
        title: '用户存档',
        hint: '保存、应用和分享整套视觉参数',
        items: [fxConsoleItem('user-archive-grid', '用户存档', '保存 导入 导出 分享 短码 备份 archive')],
      },
      {
        key: 'reset',
        title: '恢复与整理',
        hint: '恢复全部默认参数',
        items: [fxConsoleItem({ selector: '.fx-actions' }, '恢复默认', '重置 初始化 还原 reset')],
      },
    ],
  },
  {
    key: 'interface',
    groups: [
      {
        key: 'background',
        title: '背景媒体',
        hint: '颜色、封面、图片、视频与 Wallpaper Engine',
        open: true,
        items: [
          fxConsoleItem('bg-color-picker', '背景颜色', '底色 纯色 封面渐变 background color'),
          fxConsoleItem('bg-media-preview', '背景媒体', '图片 视频 封面 壁纸 上传 裁切 background image video', false),
          fxConsoleItem('wallpaper-engine-value', 'Wallpaper Engine', '壁纸 动态壁纸 导入 创意工坊 WE', false),
          fxConsoleSlider('fx-bgopacity', '透明 opacity'),
          fxConsoleSlider('fx-bgcropx', '背景位置 横向 crop X'),
          fxConsoleSlider('fx-bgcropy', '背景位置 纵向 crop Y'),
          fxConsoleSlider('fx-bgzoom', '背景放大 大小 zoom'),
        ],
      },
      {
        key: 'colors',
        title: '界面配色',
        hint: '界面高亮、视觉主色与图标颜色',
        items: [
          fxConsoleItem('ui-accent-picker', '界面高亮', '强调色 主题色 按钮颜色 accent'),
          fxConsoleItem('visual-tint-picker', '视觉主色', '粒子颜色 染色 封面取色 tint'),
          fxConsoleItem('home-accent-picker', 'Home 填充', '主页颜色 首页 填充色'),
          fxConsoleItem('home-icon-picker', '主页图标', '首页图标颜色 home icon'),
          fxConsoleItem('visual-icon-picker', '视觉图标', '控制台按钮 图标颜色 visual icon'),
        ],
      },
      {
        key: 'glass',
        title: '玻璃与左栏',
        hint: '窗口玻璃质感和歌单栏唤出手感',
        items: [
          fxConsoleSlider('fx-windowbgopacity', '窗口透明 window opacity'),
          fxConsoleSlider('fx-bgglassopacity', '磨砂 模糊 glass blur'),
          fxConsoleItem('fx-glassaberration', '控制台玻璃色差', '色散 折射 彩边 chromatic aberration'),
          fxConsoleSlider('fx-playlistblur', '歌单栏 模糊 毛玻璃 blur'),
          fxConsoleSlider('fx-playlistdensity', '歌单栏 不透明度 遮罩 density'),
          fxConsoleItem('fx-playlistopen', '左栏唤出', '歌单栏 展开 速度 时长 秒数'),
          fxConsoleItem('fx-playlistclose', '左栏收起', '歌单栏 关闭 速度 时长 秒数'),
        ],
      },
    ],
  },
  {
    key: 'lyrics',
    groups: [
      {
        key: 'display',
        title: '显示与翻译',
        hint: '歌词来源、行数和双语译文',
        open: true,
        items: [
          fxConsoleItem('lyric-source-seg', '歌词来源', '原词 自定义歌词 LRC 导入 source', false),
          fxConsoleItem('lyric-display-mode-seg', '歌词行数', '单行 双行 三行 沉浸 自定 lines'),
          fxConsoleSlider('fx-lyriccustomlines', '歌词行数 自定行数 lines'),
          fxConsoleItem('lyric-translation-mode-seg', '双语翻译', '译文 中文 外语 translation'),
          fxConsoleSlider('fx-lyrictranslationgap', '翻译 行距 translation gap'),
          fxConsoleSlider('fx-lyrictranslationscale', '翻译 大小 字体 translation size'),
          fxConsoleSlider('fx-lyrictranslationopacity', '翻译 透明度 translation opacity'),
        ],
      },
      {
        key: 'colors',
        title: '颜色与光效',
        hint: '文字、高亮、溢光和亮底可读性',
        items: [
          fxConsoleItem('lyric-color-grid', '歌词颜色', '字幕颜色 文字颜色 配色 色板 lyrics color lyrics colour'),
          fxConsoleItem(
            'lyric-color-picker',
            '歌词自定义颜色',
            '歌词颜色 取色 调色盘 封面取色 lyrics color lyrics colour',
          ),
          fxConsoleItem('lyric-highlight-picker', '跟唱高亮', '歌词高亮颜色 卡拉OK 已唱 highlight'),
          fxConsoleItem('lyric-glow-picker', '歌词溢光颜色', '发光颜色 光晕 glow color'),
          fxConsoleItem({ selector: '.lyric-glow-effect-row' }, '歌词溢光开关', '后层溢光 跟随鼓点 发光 glow'),
          fxConsoleSlider('fx-lyricglow', '歌词发光 亮度 glow'),
          fxConsoleSlider('fx-lyricbgadapt', '白色背景 可读性 看不清 自动调暗'),
          fxConsoleItem('t-lyricGlow', '歌词溢光', '发光 glow'),
          fxConsoleItem('t-lyricGlowBeat', '鼓点溢光', '节拍 发光 beat glow'),
          fxConsoleItem('t-lyricGlowParticles', '歌词光粒', '粒子 星点 particles'),
        ],
      },
      {
        key: 'type',
        title: '字体与排版',
        hint: '字体、字重、大小、位置和角度',
        items: [
          fxConsoleItem(
            'lyric-texture-quality-seg',
            '歌词清晰度',
            '分辨率 纹理 1x 2x 3x 4x 标清 高清 超清 极致 低配 显存 放大 清楚',
          ),
          fxConsoleItem('lyric-font-grid', '歌词字体', '黑体 宋体 楷宋 Serif Gothic 等宽 上传字体'),
          fxConsoleSlider('fx-lyricspacing', '歌词 字距 letter spacing'),
          fxConsoleSlider('fx-lyriclineheight', '歌词 行高 行间距 line height'),
          fxConsoleSlider('fx-lyricweight', '歌词 粗细 加粗 bold weight'),
          fxConsoleSlider('fx-lyricscale', '字号 字体大小 缩放 size'),
          fxConsoleSlider('fx-lyricx', '歌词位置 水平 X'),
          fxConsoleSlider('fx-lyricy', '歌词位置 垂直 高度 Y'),
          fxConsoleSlider('fx-lyricz', '歌词远近 Z'),
          fxConsoleSlider('fx-lyrictiltx', '歌词角度 俯仰 倾斜 tilt'),
          fxConsoleSlider('fx-lyrictilty', '歌词角度 侧转 倾斜 tilt'),
        ],
      },
      {
        key: 'motion',
        title: '歌词动画',
        hint: '滚动手感、上下文层次与故障效果',
        items: [
          fxConsoleItem('lyric-motion-style-seg', '歌词动画', '漂浮 柔滑 玻璃 线光 故障 特效 animation'),
          fxConsoleItem('lyric-glitch-controls', '故障细节', '故障强度 切片 色散 触发速度 抖动 鼓点'),
          fxConsoleSlider('fx-lyriccontextopacity', '前后句 透明度 淡化'),
          fxConsoleSlider('fx-lyriccontextspread', '前后句 行距 间隔'),
          fxConsoleSlider('fx-lyricedgefade', '歌词 淡出 边缘 fade'),
          fxConsoleSlider('fx-lyricmotionsoftness', '歌词 滚动 平滑 缓动 smooth'),
          fxConsoleItem('t-lyricVerticalFloat', '歌词上下浮动', '漂浮 摇摆 float'),
          fxConsoleItem('t-lyricCameraLock', '歌词镜头绑定', '固定 跟随镜头 camera lock'),
          fxConsoleItem('t-lyricPauseHold', '暂停保留歌词', '暂停时 显示 隐藏 pause'),
        ],
      },
      {
        key: 'desktop',
        title: '桌面歌词',
        hint: '桌面层开关、位置、透明度和帧数',
        items: [
          fxConsoleItem('t-desktopLyrics', '桌面歌词', '置顶 悬浮 窗口 desktop lyrics'),
          fxConsoleItem('t-desktopLyricsClickThrough', '桌面歌词锁定', '穿透 防误触 移动 lock'),
          fxConsoleItem('t-desktopLyricsCinema', '桌面歌词电影震动', '鼓点 抖动 shake'),
          fxConsoleItem('t-desktopLyricsHighlight', '桌面歌词高亮跟随', '进度 逐字 卡拉OK highlight'),
          fxConsoleSlider('fx-desktoplyricssize', '字号 缩放 size'),
          fxConsoleSlider('fx-desktoplyricsopacity', '透明 opacity'),
          fxConsoleSlider('fx-desktoplyricsy', '上下位置 Y'),
          fxConsoleItem('desktop-lyrics-fps-seg', '桌面歌词帧率', '24 30 60 120 无上限 FPS'),
        ],
      },
    ],
  },
  {
    key: 'motion',
    groups: [
      {
        key: 'base',
        title: '基础画面',
        hint: '整体律动、景深、封面和电影镜头',
        open: true,
        items: [
          fxConsoleSlider('fx-intensity', '节奏 反应 力度 intensity'),
          fxConsoleSlider('fx-depth', '立体感 纵深 depth AI 封面景深'),
          fxConsoleSlider('fx-coverres', '分辨率 粒子数量 密度 resolution'),
          fxConsoleSlider('fx-cineshake', '镜头晃动 震动 运镜 shake'),
          fxConsoleItem('t-cinema', '电影镜头开关', '自动运镜 镜头跟拍 cinema'),
        ],
      },
      {
        key: 'particles',
        title: '粒子与光影',
        hint: '粒子尺寸、运动、扭曲和溢光',
        items: [
          fxConsoleItem('t-float', '浮空粒子层', '漂浮 float layer'),
          fxConsoleItem('t-bloom', '粒子溢光', '发光 辉光 bloom'),
          fxConsoleItem('t-edge', '轮廓高亮', '描边 边缘 edge'),
          fxConsoleItem('t-backgroundStarRiver', '背景星河', '星空 银河 stars'),
          fxConsoleSlider('fx-point', '大小 颗粒 size'),
          fxConsoleSlider('fx-speed', '快慢 动画速度 speed'),
          fxConsoleSlider('fx-twist', '旋涡 扭转 twist'),
          fxConsoleSlider('fx-color', '饱和度 鲜艳 saturation'),
          fxConsoleSlider('fx-bloom', '溢光 bloom'),
          fxConsoleSlider('fx-scatter', '散开 分散 scatter'),
          fxConsoleSlider('fx-bgfade', '暗角 变暗 亮度 dim'),
        ],
      },
      {
        key: 'sonic-terrain',
        title: '音域地形',
        hint: '地面形态、颜色和空间位置',
        items: [
          fxConsoleSlider('fx-sonicamp', '高度 振幅 amplitude'),
          fxConsoleSlider('fx-sonicspeed', '波动 快慢 speed'),
          fxConsoleSlider('fx-sonicdensity', '网格 精细 density'),
          fxConsoleSlider('fx-sonicrange', '大小 面积 range'),
          fxConsoleSlider('fx-soniclower', '降低地面 下移 lower'),
          fxConsoleSlider('fx-sonicdepth', '距离 纵深 depth'),
          fxConsoleSlider('fx-sonicautorotate', '旋转 自动 rotate'),
          fxConsoleItem('sonic-ground-base-picker', '地形暗部', '地面颜色 底色 阴影'),
          fxConsoleItem('sonic-ground-cool-picker', '冷色峰值', '地面颜色 蓝色 cool'),
          fxConsoleItem('sonic-ground-warm-picker', '暖色峰值', '地面颜色 红色 warm'),
          fxConsoleItem('sonic-ground-accent-picker', '涟漪高光', '地面颜色 波纹 accent'),
          fxConsoleSlider('fx-sonicglow', '亮度 发光 glow'),
        ],
      },
      {
        key: 'sonic-audio',
        title: '频谱响应',
        hint: 'Kick 检测、频段范围和各段权重',
        items: [
          fxConsoleItem('t-sonicAudioMonitorEnabled', '实时频谱', '监听 音频分析 spectrum'),
          fxConsoleItem('t-sonicAudioAutoTrack', 'Kick 自动', '底鼓 自动跟踪 auto'),
          fxConsoleItem('sonic-audio-monitor-toggle', '频谱面板', '波形 监视器 spectrum monitor'),
          fxConsoleSlider('fx-sonicaudiosensitivity', '底鼓 灵敏度 sensitivity'),
          fxConsoleSlider('fx-sonicaudiobandstart', '频段 起始 band start'),
          fxConsoleSlider('fx-sonicaudiobandend', '频段 结束 band end'),
          fxConsoleSlider('fx-sonicaudiothreshold', '门限 threshold'),
          fxConsoleSlider('fx-sonicaudiopulse', '脉冲 强度 pulse'),
          fxConsoleSlider('fx-sonicsubbass', 'Sub Bass'),
          fxConsoleSlider('fx-sonicbass', 'Bass'),
          fxConsoleSlider('fx-soniclowmid', 'Low Mid'),
          fxConsoleSlider('fx-sonicmid', 'Mid'),
          fxConsoleSlider('fx-sonichighmid', 'High Mid'),
          fxConsoleSlider('fx-sonicpresence', 'Presence'),
          fxConsoleSlider('fx-sonicbrilliance', 'Brilliance'),
          fxConsoleSlider('fx-sonicair', 'Air 高频'),
        ],
      },
      {
        key: 'sonic-blocks',
        title: '音域方块',
        hint: '浮空方块的数量、尺寸和速度',
        items: [
          fxConsoleItem('t-sonicGroundFloatingEnabled', '浮空方块', '漂浮 立方体 blocks'),
          fxConsoleSlider('fx-sonicfloatcount', '多少 count'),
          fxConsoleSlider('fx-sonicfloatintensity', '亮度 反应 intensity'),
          fxConsoleSlider('fx-sonicfloatmin', '最小尺寸 min size'),
          fxConsoleSlider('fx-sonicfloatmax', '最大尺寸 max size'),
          fxConsoleSlider('fx-sonicfloatspeed', '快慢 speed'),
        ],
      },
      {
        key: 'sonic-we',
        title: '声廓流光 · WE',
        hint: 'Wallpaper Engine 派生地形的响应与配色',
        items: [
          fxConsoleSlider('fx-sonicwegain', '音量 增益 gain'),
          fxConsoleSlider('fx-sonicweaudio', '灵敏度 强度 audio'),
          fxConsoleSlider('fx-sonicwerange', '幅度 range'),
          fxConsoleSlider('fx-sonicwepeak', '峰值 亮度 peak'),
          fxConsoleItem('sonic-workshop-cover-picker', 'WE 主题基色', '地形颜色 封面取色 theme color'),
          fxConsoleItem('sonic-workshop-base-picker', '地形底色', 'WE 地形颜色 暗部 base'),
          fxConsoleItem('sonic-workshop-warm-picker', '暖色主体', 'WE 地形颜色 warm'),
          fxConsoleItem('sonic-workshop-cool-picker', '上层高光', 'WE 地形颜色 冷色 cool'),
          fxConsoleItem('sonic-workshop-ripple-picker', '波纹亮区', 'WE 地形颜色 涟漪 ripple'),
          fxConsoleItem('sonic-workshop-peak-picker', '峰值高光', 'WE 地形颜色 peak'),
          fxConsoleItem('sonic-workshop-theme-seg', 'WE 主题', '珊瑚 深海 冰蓝 翠绿 极简 theme'),
        ],
      },
    ],
  },
  {
    key: 'shelf',
    groups: [
      {
        key: 'display',
        title: '显示方式',
        hint: '模式、镜头、常驻状态和内容来源',
        open: true,
        items: [
          fxConsoleItem('shelf-seg', '3D 歌单架', '关闭 侧栏 舞台 卡片 shelf'),
          fxConsoleItem('shelf-camera-seg', '歌单架镜头', '动态镜头 静态镜头 camera'),
          fxConsoleItem('shelf-presence-seg', '歌单架显示', '自动隐藏 常驻 always'),
          fxConsoleItem('t-shelfShowPodcasts', '显示播客歌单', '播客 电台 podcast'),
          fxConsoleItem('t-shelfMergeCollections', '合并收藏歌单', '我的歌单 收藏 滚动 merge'),
        ],
      },
      {
        key: 'look',
        title: '外观与位置',
        hint: '歌单架颜色、大小、位置和透明度',
        items: [
          fxConsoleItem('shelf-accent-picker', '歌单架颜色', '卡片颜色 强调色 accent'),
          fxConsoleSlider('fx-shelfsize', '缩放 卡片大小 size'),
          fxConsoleSlider('fx-shelfx', '歌单架位置 水平 X'),
          fxConsoleSlider('fx-shelfy', '歌单架位置 垂直 Y'),
          fxConsoleSlider('fx-shelfz', '歌单架远近 Z'),
          fxConsoleSlider('fx-shelfangle', '歌单架旋转 倾斜 angle'),
          fxConsoleSlider('fx-shelfopacity', '歌单架透明 opacity'),
          fxConsoleSlider('fx-shelfbgalpha', '卡片背景 opacity'),
        ],
      },
      {
        key: 'detail-position',
        title: '详情页位置',
        hint: '详情页位置、比例、角度与行距',
        items: [
          fxConsoleSlider('fx-shelfdetailx', '歌曲列表 水平 X'),
          fxConsoleSlider('fx-shelfdetaily', '歌曲列表 垂直 Y'),
          fxConsoleSlider('fx-shelfdetailz', '歌曲列表 远近 Z'),
          fxConsoleSlider('fx-shelfdetailscale', '歌曲列表 缩放 size'),
          fxConsoleSlider('fx-shelfdetailanglex', '歌曲列表 角度 tilt'),
          fxConsoleSlider('fx-shelfdetailangley', '歌曲列表 角度 侧转'),
          fxConsoleSlider('fx-shelfdetailrowgap', '歌曲列表 行距 gap'),
        ],
      },
      {
        key: 'detail-motion',
        title: '详情页动画',
        hint: '展开、关闭和歌曲行入场手感',
        items: [
          fxConsoleSlider('fx-shelfdetailopen', '详情 打开 速度 时长'),
          fxConsoleSlider('fx-shelfdetailclose', '详情 收起 速度 时长'),
          fxConsoleSlider('fx-shelfdetailrowtime', '歌曲行 动画 时长'),
          fxConsoleSlider('fx-shelfdetailintro', '详情 滑入 距离'),
          fxConsoleSlider('fx-shelfdetailparallax', '详情 鼠标 跟随 parallax'),
        ],
      },
      {
        key: 'summon',
        title: '唤出动画',
        hint: '歌单架整体唤出、收起和镜头速度',
        items: [
          fxConsoleSlider('fx-shelfsummonopen', '歌单架 打开 速度 时长'),
          fxConsoleSlider('fx-shelfsummonclose', '歌单架 关闭 速度 时长'),
          fxConsoleSlider('fx-shelfsummonslide', '歌单架 滑入 距离'),
          fxConsoleSlider('fx-shelfsummonstagger', '卡片 依次 延迟 stagger'),
          fxConsoleSlider('fx-shelfsummonscale', '歌单架 放大 scale'),
          fxConsoleSlider('fx-shelfsummonparallax', '歌单架 鼠标 跟随 parallax'),
          fxConsoleSlider('fx-shelfcamenter', '歌单架 运镜 快慢'),
          fxConsoleSlider('fx-shelfcamexit', '歌单架 运镜 快慢'),
        ],
      },
      {
        key: 'camera',
        title: '摄像头交互',
        hint: '摄像头手势触碰开关',
        items: [fxConsoleItem('cam-seg', '摄像头交互', '手势 体感 手掌 gesture webcam')],
      },
    ],
  },
  {
    key: 'system',
    groups: [
      {
        key: 'startup',
        title: '启动与退出',
        hint: '关闭窗口行为和恢复播放方式',
        open: true,
        items: [
          fxConsoleItem('close-behavior-seg', '关闭窗口', '退出 最小化 后台托盘 tray'),
          fxConsoleItem('t-startupAutoplay', '启动自动播放', '开机 自动 autoplay'),
          fxConsoleItem('t-startupFastSkip', '秒启动跳过启动页', '快速启动 开屏 动画 skip'),
          fxConsoleItem('startup-resume-mode-seg', '恢复播放位置', '上次进度 重播 继续播放 resume'),
        ],
      },
      {
        key: 'output',
        title: '播放输出',
        hint: '音频输出设备和路由面板',
        items: [fxConsoleItem('audio-output-panel', '播放输出设备', '耳机 音箱 声卡 扬声器 虚拟麦克风 output', false)],
      },
      {
        key: 'performance',
        title: '性能与后台',
        hint: '画质档位、后台渲染和直播保持',
        items: [
          fxConsoleItem('performance-quality-seg', '画质档位', '性能 卡顿 流畅 低配 分辨率 quality'),
          fxConsoleItem('foreground-fps-seg', '前台帧率上限', 'FPS 跟随屏幕 垂直同步 VSync 高刷 节能 45 60 75 90 120'),
          fxConsoleItem('performance-background-seg', '后台渲染策略', '最小化 省电 保持运行 停止释放 background'),
          fxConsoleItem('t-liveBackgroundKeep', '直播后台保持', '推流 OBS 后台渲染 live'),
        ],
      },
      {
        key: 'memory',
        title: '内存管理',
        hint: '播放器压缩、系统释放范围和阈值',
        items: [
          fxConsoleItem('memory-status-chip', '系统内存状态', 'Mem Reduct 占用', false),
          fxConsoleItem('memory-status-sub', '内存说明', 'RAM 帮助', false),
          fxConsoleItem('t-memoryAutoTrimApp', '自动压缩播放器', '内存 释放 trim'),
          fxConsoleItem('t-memoryAutoTrimOnBackground', '后台触发压缩', '内存 最小化 trim'),
          fxConsoleItem('t-memoryAutoSystemTrim', '系统级定时释放', 'Mem Reduct 自动'),
          fxConsoleItem('t-memorySystemAutoElevate', '需要时请求管理员', 'UAC 提权'),
          fxConsoleItem('memory-mask-seg', '系统释放范围', '工作集 修改页 待机页 mask'),
          fxConsoleItem('fx-memory-interval', '定时释放', '内存 间隔 分钟 interval'),
          fxConsoleItem('fx-memory-threshold', '占用阈值', '内存 百分比 threshold'),
          fxConsoleItem({ selector: '.memory-action-row' }, '手动内存操作', '清理内存 压缩 释放 提权', false),
        ],
      },
      {
        key: 'cache',
        title: '缓存与存储',
        hint: '统一缓存目录、占用和各类路径',
        items: [fxConsoleItem('cache-storage-panel', '本地缓存', '缓存路径 缓存目录 占用 歌词 封面 音频 更新', false)],
      },
      {
        key: 'experimental',
        title: '实验功能',
        hint: '尚未开放或需要谨慎使用的能力',
        items: [
          fxConsoleItem(
            't-wallpaperMode',
            '完整桌面模式',
            '完整 Vorlane 进入桌面层 Ctrl Shift M 切换操作层 本次启动有效',
            false,
          ),
        ],
      },
    ],
  },
];

/** Takes the controls that the layout leaves out. */
const FX_CONSOLE_OTHER_GROUP: FxConsoleGroup = {
  key: 'other',
  title: '其他设置',
  hint: '尚未归入明确分类的兼容项',
  items: [],
};

/**
 * Makes an entry with no field missing, so readers needn't check for undefined: without aliases
 * the search words are an empty string, and without a fourth argument the control takes part in
 * undo. The arguments go by position, so to turn history off the aliases have to be given too, or
 * undefined in their place.
 */
function fxConsoleItem(ref: FxConsoleRef, title: string, aliases = '', history = true): FxConsoleItem {
  // Nothing but an explicit false turns history off. The entry for 'preset-grid' passes three
  // arguments, so history is true; the one for 'audio-output-panel' ends in false, and false !==
  // false gives false. The ref is stored as it comes, so an object or element passed in is shared
  // with the caller, not copied.
  return { ref, title, aliases, history: history !== false };
}

/** A slider goes by its caption. */
function fxConsoleSlider(id: string, aliases: string): FxConsoleItem {
  // The caption is the second value of the slider's row in FX_SLIDERS, copied at the time of the
  // call, so a later change there doesn't reach the entry. An id without a row throws a TypeError
  // on [1], and since the layout is built from these calls, one mistyped id leaves the console
  // without any layout. Sliders can't opt out of history here. An id starting with "fx-" doesn't
  // by itself call for this helper: 'fx-glassaberration' and 'fx-memory-interval' go through
  // fxConsoleItem with titles of their own and need no such row.
  return fxConsoleItem(id, FX_SLIDERS[id][1], aliases);
}
