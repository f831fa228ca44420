// The cover particle field in the scene: a soft, enlarged copy that adds its light, and the field itself on top.

/** The same points once more, larger and softer, for the shine around them. */
var bloomParticles = addCoverParticles(0, {
  defines: { BLOOM: '' },
  fragmentShader: BLOOM_FRAGMENT_SHADER,
  depthTest: false,
  blending: THREE.AdditiveBlending,
});
/** Its rotation is the cover's: every layer that turns with the cover follows it. */
var particles = addCoverParticles(1, { fragmentShader: PARTICLE_FRAGMENT_SHADER });

function addCoverParticles(renderOrder: number, material: THREE.ShaderMaterialParameters) {
  const shared = { uniforms, vertexShader: PARTICLE_VERTEX_SHADER, transparent: true, depthWrite: false };
  const points = new THREE.Points(geo, new THREE.ShaderMaterial({ ...shared, ...material }));
  // The program moves points far from where the geometry has them.
  points.frustumCulled = false;
  points.renderOrder = renderOrder;
  scene.add(points);
  drawOnceCompiled(points);
  return points;
}
