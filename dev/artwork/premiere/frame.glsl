// The stage's frame, to be cut into nine: three mouldings of gold, and bulbs between them. Its edges repeat.

const float CUT = 96., TILE = 60., ROUND = 54.;

/** How far into the frame a point lies, from the outer edge. */
float inward(vec2 p) {
  vec2 q = abs(p - size * .5) - size * .5 + ROUND;
  return ROUND - length(max(q, 0.)) - min(max(q.x, q.y), 0.);
}

float profile(float d) {
  float outer = sqrt(max(1. - pow((d - 14.) / 14., 2.), 0.)), inner = sqrt(max(1. - pow((d - 82.) / 9., 2.), 0.));
  float middle = .35 + .18 * smoothstep(8., 0., abs(d - 34.)) + .18 * smoothstep(8., 0., abs(d - 68.));
  return d < 28. ? outer : d > 73. ? inner : middle;
}

vec3 bulb(vec2 p, vec2 at) {
  float far = length(p - at);
  vec3 glass = mix(vec3(1, .62, .2), vec3(1.2, 1.1, .85), smoothstep(10., 3., far)) * smoothstep(11., 9.5, far);
  return glass + vec3(1, .42, .1) * .5 * exp(-far * far / 420.);
}

vec4 draw(vec2 p) {
  float d = inward(p);
  if (d < 0. || d > 91.) return vec4(0);
  vec2 way = vec2(inward(p + vec2(1, 0)) - d, inward(p + vec2(0, 1)) - d);
  float rise = (profile(d + .7) - profile(d - .7)) * 9.;
  bool isGroove = d > 28. && d < 73.;
  vec3 color = isGroove ? vec3(.16, .012, .016) * (.5 + profile(d)) + gold(way * rise, 1.) * .16 : gold(way * rise, .8);
  // One in each repeated piece, and one in each corner.
  vec2 q = min(p, size - p);
  float half_ = CUT + TILE * .5;
  color += bulb(q, vec2(51)) + bulb(q, vec2(half_, 51)) + bulb(q, vec2(51, half_));
  return vec4(color, 1);
}
