// Which songs only members of their service can play.

function songRequiresVip(song?: Song | null): boolean {
  const record = song ?? {};
  const { vip, isVip, isVIP, vipRequired, needVip, need_vip, onlyVipPlayable, only_vip_playable } = record;
  const label = record.label_info ?? record.labelInfo;
  const flags: unknown[] = [vip, isVip, isVIP, vipRequired, needVip, need_vip, onlyVipPlayable, only_vip_playable];
  flags.push(record.trial, record.preview, label?.only_vip_playable, label?.onlyVipPlayable, label?.vip);
  // Services also send numbers and texts in these fields, with meanings of their own.
  if (record.fee === 1 || flags.includes(true)) return true;
  const texts = [record, record.restriction].flatMap(told => [
    told?.category,
    told?.reason,
    told?.error,
    told?.message,
  ]);
  return /vip|paid_required|trial_only/i.test(texts.join(' '));
}

function songVipTagHtml(song?: Song | null): string {
  return songRequiresVip(song) ? '<span class="tag-vip">VIP</span>' : '';
}
