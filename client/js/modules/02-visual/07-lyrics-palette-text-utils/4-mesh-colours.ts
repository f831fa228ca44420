// The palette in force on the materials of one lyric mesh, and access to the values of its sparks.

/** Repaints a lyric mesh: each colour is made once and copied to all rows. */
function applyLyricPaletteToMesh(mesh?: LyricMesh | null): void {
  const data = mesh?.userData.lyric;
  if (!data) return;
  const pal = stageLyrics.palette;
  const karaoke = {
    uBaseColor: lyricThreeColor(pal.primary, '#d6f8ff', 0.38),
    uHiColor: lyricThreeColor(pal.highlight || pal.primary, '#fff0b8', 0.48),
    uGlowColor: lyricStageGlowThreeColor(pal, '#9cffdf', 0.36),
    uSolarColor: lyricStageGlowThreeColor(pal, '#fff0b8', 0.5),
  };
  const plain = lyricThreeColor(pal.primary || pal.secondary, '#d6f8ff', 0.34);
  const plainTranslation = lyricThreeColor(pal.highlight || pal.primary, '#eaf6ff', 0.42);
  const glow = lyricRowGlowThreeColor(pal, false);
  const glowTranslation = lyricRowGlowThreeColor(pal, true);

  setLyricShaderColors(data.textMat, karaoke);
  const text = lyricShaderValues(data.textMat);
  if (text?.uSolar && !Number.isFinite(text.uSolar.value)) text.uSolar.value = 0;
  if (text?.uOpacity && !Number.isFinite(text.uOpacity.value)) text.uOpacity.value = 0;

  for (const row of data.rowLayers ?? []) {
    setLyricShaderColors(row.mat, karaoke);
    setLyricMaterialColor(row.mat, row.isTranslation ? plainTranslation : plain);
    setLyricMaterialColor(row.glowMat, row.isTranslation ? glowTranslation : glow);
  }
  setLyricSparkColor(data, lyricStageGlowThreeColor(pal, '#fff0b8', 0.46));
}

/** The uniforms of a shader material; undefined for any other. */
function lyricShaderValues(mat?: THREE.Material | null): Record<string, THREE.IUniform> | undefined {
  return (mat as THREE.ShaderMaterial | null | undefined)?.uniforms;
}

/** Copies the colours for which the material has a value of that name. */
function setLyricShaderColors(mat: THREE.Material | null | undefined, colors: Record<string, THREE.Color>): void {
  const values = lyricShaderValues(mat);
  if (!values) return;
  for (const key in colors) values[key]?.value?.copy(colors[key]);
  // Only the values go to the GPU again; `needsUpdate` would look for another program, too.
  (mat as THREE.ShaderMaterial).uniformsNeedUpdate = true;
}

function setLyricMaterialColor(mat?: THREE.Material | null, color?: THREE.Color | null): void {
  if (color) setLyricShaderColors(mat, { uColor: color });
}

/** The sparks around a lit line. They may be missing. */
function setLyricSparkColor(data: LyricMeshData | null | undefined, color: THREE.Color): void {
  data?.sparkMat?.uniforms.uColor?.value.copy(color);
}

/** As `setLyricSparkColor`. */
function setLyricSparkOpacity(data: LyricMeshData | null | undefined, value: number): void {
  if (data?.sparkMat) data.sparkMat.uniforms.uOpacity.value = clamp01(Number(value) || 0);
}

/** 0 without sparks. */
function getLyricSparkOpacity(data?: LyricMeshData | null): number {
  return Number(data?.sparkMat?.uniforms.uOpacity.value) || 0;
}

/** As `setLyricSparkColor`. */
function setLyricSparkSize(data: LyricMeshData | null | undefined, value: number): void {
  if (data?.sparkMat) data.sparkMat.uniforms.uSize.value = Math.max(0.002, Number(value) || 0.035);
}

/** 0 without sparks. */
function getLyricSparkSize(data?: LyricMeshData | null): number {
  return Number(data?.sparkMat?.uniforms.uSize.value) || 0.035;
}
