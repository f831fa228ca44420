// The lyrics on the stage. A line takes longer to draw than a frame lasts, so meshes are built ahead of need, in slices of
// a few milliseconds. A mesh holds one line, or a track of many rows that scrolls: a page of it around the current line,
// which is quick to build, or the whole song.
//
// In every frame
//   10-line-driver           which line is due, and how far it's sung; asks for it to be shown
//   11-presentation          shows it: scrolls the track there, or takes a prepared mesh and sends the old one off
//   12-stage-update          light, place and size of all that stands on the stage
//   14-mesh-animation        each mesh's own motion; 13-karaoke-progress: the sung share of a line
//
// What builds, and what for
//   5-prewarm-jobs           the next mesh for the stage, one at a time: a page, a whole track or a line
//   6-single-line-cache      where lines show one at a time: the next few, each a mesh of its own
//   7-persistent-track-rows  rows that join the track on the stage; 8-persistent-track decides which, until the whole
//                            song is there
//
// What asks for builds
//   3-warm-ups               new lyrics, a restored position, playback that goes on, a line that isn't there
//   4-whole-track-warm-up    the whole track, late enough to leave the first lines alone
//
// What all of them share
//   2-prepared-keys          whether a prepared mesh fits what's to be shown
//   9-payload-windows        from a line's number to the rows that show for it
//
// This file compiles the shaders at the start and keeps them: a song's first line must not wait for them.

function compileStageLyricShaders(): void {
  const plane = new THREE.PlaneGeometry();
  const points = new THREE.BufferGeometry().setAttribute('position', plane.attributes.position);
  // The renderer compiles a program for each kind of geometry and side, and a processor in the graphics card's place once
  // more for each way of drawing.
  const material = (vertexShader: string, fragmentShader: string, way: THREE.ShaderMaterialParameters) =>
    new THREE.ShaderMaterial({
      vertexShader,
      fragmentShader,
      transparent: true,
      depthTest: false,
      depthWrite: false,
      ...way,
    });
  const bothSides = { side: THREE.DoubleSide };
  const samples = new THREE.Group();
  samples.visible = false;
  samples.add(
    new THREE.Mesh(plane, material(KARAOKE_VERTEX_SHADER, KARAOKE_FRAGMENT_SHADER, bothSides)),
    new THREE.Mesh(plane, material(LYRIC_READABLE_VERTEX_SHADER, LYRIC_READABLE_FRAGMENT_SHADER, bothSides)),
    new THREE.Points(
      points,
      material(LYRIC_SPARK_VERTEX_SHADER, LYRIC_SPARK_FRAGMENT_SHADER, { blending: THREE.AdditiveBlending }),
    ),
    lyricStarRiver,
  );
  scene.add(samples);
  for (const sample of samples.children) {
    sample.frustumCulled = false;
    drawOnceCompiled(sample);
  }
}

compileStageLyricShaders();
