// The shaders of the lyrics, compiled at the start and kept from then on: a song's first line must not wait for them.

function compileStageLyricShaders(): void {
  const plane = new THREE.PlaneGeometry();
  const points = new THREE.BufferGeometry().setAttribute('position', plane.attributes.position);
  const sample = (geometry: THREE.BufferGeometry, vertexShader: string, fragmentShader: string) => {
    // The renderer compiles a program for each kind of geometry and side.
    const side = geometry === plane ? THREE.DoubleSide : THREE.FrontSide;
    return new THREE.Mesh(
      geometry,
      new THREE.ShaderMaterial({ vertexShader, fragmentShader, side, transparent: true }),
    );
  };
  const samples = new THREE.Group().add(
    sample(plane, KARAOKE_VERTEX_SHADER, KARAOKE_FRAGMENT_SHADER),
    sample(plane, LYRIC_READABLE_VERTEX_SHADER, LYRIC_READABLE_FRAGMENT_SHADER),
    sample(points, LYRIC_SPARK_VERTEX_SHADER, LYRIC_SPARK_FRAGMENT_SHADER),
  );
  drawOnceCompiled(samples);
}

compileStageLyricShaders();
