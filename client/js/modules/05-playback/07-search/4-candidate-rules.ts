// Whether a search result is the recording that a song stands for, or why not.

// Accounts that publish nothing but other people's songs under their titles.
const SOURCE_SWITCH_BLOCKED_ARTIST_TOKENS = ['haiyan_covers'];
// Singers whose songs circulate with guests added: theirs must come without. Each with all names, lower case.
const SOURCE_SWITCH_STRICT_ARTIST_ALIASES = [['苏晚舟', 'wanzhousu', 'suwanzhou']];

function sourceSwitchPartMatches(a: string, b: string): boolean {
  return !!a && !!b && (a.includes(b) || b.includes(a));
}

function sourceSwitchPartsOverlap(sourceParts: string[], candidateParts: string[]): boolean {
  return sourceParts.some(part => candidateParts.some(other => sourceSwitchPartMatches(part, other)));
}

function sourceSwitchSongHasBlockedArtist(song: Song): boolean {
  const text = searchSongText(song);
  const plain = simpleSearchNorm(text);
  return SOURCE_SWITCH_BLOCKED_ARTIST_TOKENS.some(
    token => text.includes(token) || plain.includes(simpleSearchNorm(token)),
  );
}

function sourceSwitchStrictArtistRuleForSong(song: Song): string[] | null {
  const artists = artistNameParts(song).join('|');
  const names = (aliases: string[]) => aliases.some(alias => artists.includes(simpleSearchNorm(alias)));
  return SOURCE_SWITCH_STRICT_ARTIST_ALIASES.find(names) ?? null;
}

function sourceSwitchCandidateHasUnexpectedArtist(sourceParts: string[], candidateParts: string[]): boolean {
  return candidateParts.some(part => !sourceSwitchPartsOverlap(sourceParts, [part]));
}

/** Empty for the same recording. The rules are the same for every `provider`. */
function sourceCandidateRejectReason(
  source: Song | null | undefined,
  candidate: Song | null | undefined,
  _provider?: string,
): string {
  if (!source || !candidate) return 'no_source';
  const title = simpleSearchNorm(source.name || source.title);
  if (!title || title !== simpleSearchNorm(candidate.name || candidate.title)) return 'title_mismatch';
  if (sourceSwitchSongHasBlockedArtist(candidate)) return 'blocked_artist';
  if (searchLooksLikeDerivative(searchSongText(candidate))) return 'derivative';
  const sourceParts = artistNameParts(source);
  const candidateParts = artistNameParts(candidate);
  if (!sourceSwitchPartsOverlap(sourceParts, candidateParts)) return 'artist_mismatch';
  const isStrict = !!sourceSwitchStrictArtistRuleForSong(source);
  return isStrict && sourceSwitchCandidateHasUnexpectedArtist(sourceParts, candidateParts) ? 'artist_extra' : '';
}
